/** Sends one sample message, to see whether the way to a phone works. */
import { askText } from '../../kit/dialogs'
import { saved } from '../../shell/requests/service'
import { toast } from '../../kit/page'
import { apiPost } from '../../shell/requests/rest'

const SAMPLE_CODE = '123456'

export async function smsTest() {
  const phone = (await askText('请输入接收测试短信的手机号（11位）'))?.trim()
  if (!phone) return
  if (!/^1\d{10}$/.test(phone)) return toast('手机号格式不正确', false)
  await saved(apiPost('/sms/send', { phone, params: { code: SAMPLE_CODE } }), {
    done: '测试短信已发送，请查收',
    stays: true,
  })
}
