/** The page on which a company's customers say what they need. */
import { hash } from 'node:crypto'
import type { FastifyInstance } from 'fastify'
import { barePhone } from '../../../api/phones'
import { timeText } from '../../../api/times'
import { countAttempt } from '../../base/attempts'
import { type Database, newId } from '../../base/database'
import { checkedDay } from '../../base/days'
import { networkOf, refuse } from '../../base/endpoints'
import { type Markup, markup } from '../../base/markup'
import { receiptFor } from '../../base/receipts'
import { notifyThoseWho } from '../../messaging/notices'
import { checkedName } from '../../org/people'
import { edit } from '../inquiries'
import {
  checkLengths,
  type Entry,
  fields,
  type Form,
  page,
  problem,
  receiptOf,
  refusalOf,
  send,
} from './page'

const ENTRIES: Entry[] = [
  { name: 'customer', label: '您的称呼或单位', most: 60, required: true },
  { name: 'phone', label: '联系电话', most: 30, type: 'tel', required: true },
  { name: 'product', label: '需要什么', most: 100, required: true },
  { name: 'qty', label: '数量', most: 40 },
  { name: 'spec', label: '规格', most: 300 },
  { name: 'need_date', label: '期望交期', most: 10, type: 'date' },
  { name: 'remark', label: '备注', most: 500 },
]
const PATH = '/factory/portal.html'
type Asked = { Querystring: Form; Body: Form }

export function serveInquiry(pages: FastifyInstance, { sql, change }: Database) {
  async function companyOf({ cid = '' }: Form) {
    const [company] = await sql<{ id: number; name: string }>`
      select id, name from companies where id = ${/^\d{1,15}$/.test(cid) ? Number(cid) : 0}`
    return company ?? refuse('询价链接不正确，请向商家核对', 404)
  }

  pages.get<Asked>(PATH, async (request, reply) => {
    const { query } = request
    const { id, name } = await companyOf(query)
    const thanks = markup`<p class="told">✅ 已收到您的询价，我们会尽快联系您</p><a class="go" href="?cid=${id}">再询一单</a>`
    return send(
      reply,
      inquiryPage(name, query.sent ? thanks : inquiryForm({ receipt: receiptFor(request, reply) })),
    )
  })

  pages.post<Asked>(PATH, async ({ query, body: form, ip }, reply) => {
    const { id, name } = await companyOf(query)
    // A customer who goes back and changes the form sends the same receipt with another inquiry.
    const receipt = hash('sha256', receiptOf(form) + JSON.stringify([id, form]), 'base64url')
    const phone = barePhone(form.phone)
    const { customer = '', product = '', qty = '', spec = '', need_date = '', remark = '' } = form
    const refusal = await refusalOf(async () => {
      checkLengths(ENTRIES, form)
      checkedName(customer, '称呼')
      checkedDay(need_date, '期望交期')
      if (phone.replace(/\D/g, '').length < 7) refuse('请填写联系电话')
      if (!product) refuse('请填写需要什么')
      await countAttempt(change, `inquiry ${networkOf(ip)}`, { most: 10, minutes: 10 })
      await change(async ({ sql }) => {
        const [added] = await sql<{ id: number }>`
          insert into inquiries (company, id, receipt, customer, product, qty, spec, phone, need_date, remark, created_at)
          values (${id}, ${newId()}, ${receipt}, ${customer}, ${product}, ${qty}, ${spec}, ${phone}, ${need_date}, ${remark}, ${timeText()})
          on conflict (receipt) do nothing returning id`
        if (!added) return
        const text = [`${product} ${qty}`.trim(), spec, `电话：${phone}`].filter(Boolean).join('，')
        const within = { sql, session: { company: id } }
        await notifyThoseWho(within, edit, `${customer}在线询价，请报价`, text, '询价', added.id)
      })
    })
    if (!refusal) return reply.redirect(`${PATH}?cid=${id}&sent=1`, 303)
    return send(reply.code(Math.max(refusal.status, 400)), inquiryPage(name, inquiryForm(form, refusal.msg)))
  })
}

function inquiryPage(company: string, body: Markup) {
  return page(
    `在线询价 · ${company}`,
    markup`<header><div><h1>${company}</h1><p>在线询价 · 填好需求，我们给您报价</p></div></header><section>${body}</section>`,
  )
}

function inquiryForm(form: Form, refusal = '') {
  return markup`<form method="post">${problem(refusal)}<input type="hidden" name="receipt" value="${form.receipt ?? ''}">${fields(ENTRIES, form)}<button>提交询价</button></form>`
}
