/** 50,000 leads in the city pool, and a provider who holds 2,000 more. */
import type { Acting } from '../../server/base/lists'
import { addLead, takeLead } from '../../server/enterprise/providers/lead-records'
import { addAccount } from '../../server/enterprise/providers/sellers'
import { bench, row } from './harness'

async function fill({ sql, session }: Acting) {
  // The id is fixed at 1 because the account and the taken leads below name it as their provider.
  // The row belongs to the session's user, who is also the one asking in the measurement.
  await sql`insert into providers (id, name, phone, level, stage, user_id, data, license_img, asked_at)
    values (1, '东区', '13600000001', 'city', 'open', ${session.user}, '{}', '', 0)`
  await addAccount(sql, {
    provider: 1,
    boss: true,
    name: '东区',
    account: 'EAST',
    code: 'EAST',
    hash: '',
    region: '',
  })
  const address = { province: '重庆', city: '重庆', district: '渝北区', street: '', region: '重庆渝北' }
  // The first 2,000 of the 52,000 leads go to provider 1 as soon as they are added, which leaves
  // 50,000 untaken: lead 1999 is taken, lead 2000 is not.
  for (let i = 0; i < 52_000; i++) {
    const id = await addLead(sql, {
      ...address,
      name: `客户 ${i}`,
      contact: '王总',
      phone: '13500000000',
      remark: '',
    })
    if (i < 2000) await takeLead(sql, id, { provider: 1, staff: 0 }, 'new')
  }
}

const AIM = 'at most 100 ms'

await bench(fill, async ({ ask, time }) => {
  // The reply carries a token of its own, and the three reads must send it: without one, `ask`
  // would fall back to `large`.
  const { token } = JSON.parse((await ask('GET /agent/whoami')).text).data
  row('A provider’s 2,000 leads', await time('GET /agent/leads?scope=mine&pool=agent', { token }), AIM)
  row('The newest of 50,000 pool leads', await time('GET /agent/leads?scope=pool&pool=city', { token }), AIM)
  row('The quarter’s assessment', await time('GET /agent/kpi', { token }), AIM)
})
