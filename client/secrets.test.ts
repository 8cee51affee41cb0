/** What somebody has typed into a form is kept on the device until it is sent, but for secrets. */
import { readdirSync, readFileSync } from 'node:fs'
import { expect, test } from 'vitest'

const files = readdirSync('client', { recursive: true, encoding: 'utf8' }).filter(
  (file) => file.endsWith('.ts') && !file.endsWith('.test.ts'),
)

/** Names and labels of what opens something, or of an address in which a password or a key may stand. */
const SECRET = /pwd|passw|secret|token|_key|rtsp|mqtt_url|webhook|idno|密码|密钥|令牌|口令|身份证/i
/** The public half of a pair of keys. */
const PUBLIC = /^(app_key|tuya_appkey)$/

function textFields(file: string) {
  const source = readFileSync(`client/${file}`, 'utf8')
  return [...source.matchAll(/(\w+): (?:field\.text|field\.password|text|secret)\(/g)].map(
    ({ 0: start, 1: name = '', index }) => {
      let [end, open] = [index + start.length, 1]
      for (; open; end++) open += source[end] === '(' ? 1 : source[end] === ')' ? -1 : 0
      return { name, text: source.slice(index, end) }
    },
  )
}

test('a question never stores a secret on the device', () => {
  const questions = files.flatMap((file) => [
    ...readFileSync(`client/${file}`, 'utf8').matchAll(/askText\([^]*?\n/g),
  ])
  const secrets = questions.map(([text]) => text).filter((text) => SECRET.test(text))
  expect(secrets.length).toBeGreaterThan(5)
  expect(secrets.filter((text) => !/password: true|secret: true/.test(text))).toEqual([])
})

test('a form never stores a secret on the device', () => {
  const secrets = files.flatMap((file) =>
    textFields(file).filter(
      ({ name, text }) => SECRET.test(text.replace(/note: [^]*/, '')) && !PUBLIC.test(name),
    ),
  )
  expect(secrets.length).toBeGreaterThan(15)
  const open = secrets.filter(
    ({ text }) => !/as: 'password'|secret: true|^\w+: (secret|field\.password)\(/.test(text),
  )
  expect(open.map(({ text }) => text)).toEqual([])
})
