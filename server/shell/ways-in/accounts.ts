/** What a user may change after proving the phone. */
import { NewPassword, NewPhone, Phone, PhoneAnswer, type WaysInApi } from '../../../api/shell/ways-in'
import { Beside, type Endpoints, refuse } from '../../base/endpoints'
import { hashPassword } from '../../base/passwords'
import { readNoticesOf } from '../../messaging/notices'
import { declinePhone, takePhone } from '../../org/accounts/phones'
import { welcomeNewPassword } from '../../base/guesses'
import { signOut } from '../../base/sign-outs'
import { hasSmsGateway } from '../../outside/sms'
import { proveCode, sendCode, spendCode } from '../../base/sms-codes'

export const phoneProofs: Endpoints<
  Pick<
    WaysInApi,
    'POST /auth/sendcode' | 'POST /auth/resetpwd' | 'POST /auth/changephone' | 'POST /auth/newphone'
  >
> = {
  'POST /auth/sendcode': {
    right: 'everyone',
    body: Phone,
    async steps(request, { phone }) {
      await sendCode(request, phone)
      if (hasSmsGateway()) return null
      return new Beside<'POST /auth/sendcode'>(
        { msg: '系统未配置短信网关，验证码显示在服务器的终端里' },
        null,
      )
    },
  },

  'POST /auth/resetpwd': {
    right: 'everyone',
    body: NewPassword,
    async steps(request, body) {
      const { change } = request
      const proof = await proveCode(request, body.phone, body.code)
      const password = await hashPassword(body.password)
      await change(async ({ sql }) => {
        await spendCode(sql, proof)
        const [user] = await sql<{ id: number }>`
          update users set password = ${password}, own_password = 1, must_change = 0
          where phone = ${body.phone} and status = 1 returning id`
        if (!user) return refuse('该手机号没有可用的账号')
        await signOut(sql, user.id)
        await welcomeNewPassword(sql, user.id)
      })
    },
  },

  'POST /auth/changephone': {
    right: 'member',
    body: NewPhone,
    async steps(request, body) {
      const { sql, change, session } = request
      const [user] = await sql<{ phone: string | null }>`select phone from users where id = ${session.user}`
      if (!user?.phone) return refuse('当前账号未绑定手机，请联系管理员')
      if (user.phone === body.newPhone) return refuse('新手机号与当前绑定的相同')
      const held = await proveCode(request, user.phone, body.oldCode)
      const next = await proveCode(request, body.newPhone, body.newCode)
      return change(async ({ sql }) => {
        await spendCode(sql, held)
        await spendCode(sql, next)
        await takePhone(sql, session.user, body.newPhone, true)
        return { phone: body.newPhone }
      })
    },
  },

  'POST /auth/newphone': {
    right: 'member',
    body: PhoneAnswer,
    async run({ sql, session }, body) {
      const { company, user } = session
      const [asked] = await sql`
        select 1 as one from members where company = ${company} and user_id = ${user} and new_phone = ${body.phone}`
      if (!asked) refuse('没有待确认的手机号，它可能已被更改')
      await readNoticesOf({ sql, session }, '手机号', body.phone)
      await (body.mine ? takePhone(sql, user, body.phone) : declinePhone(sql, user))
    },
  },
}
