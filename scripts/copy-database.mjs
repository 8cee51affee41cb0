/** Copies the SQLite database while the system runs. A copy that is broken off leaves nothing that looks like one. */
import { existsSync, renameSync, rmSync } from 'node:fs'
import { resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import Sqlite from 'better-sqlite3'

const [, , name] = process.argv
if (!name) fail('请写明副本的文件名，例如 node scripts/copy-database.mjs copy.db')
const copy = resolve(name)
const root = fileURLToPath(new URL('..', import.meta.url))
const file = resolve(root, process.env.DATA_DIR || 'data', 'factory.db')
if (!existsSync(file)) fail(`没有找到数据库 ${file}，请用 DATA_DIR 指明数据目录`)

const part = `${copy}.part`
rmSync(part, { force: true })
process.umask(0o077)
// In one step. In several, each change that is made meanwhile would start the copy over.
await new Sqlite(file).backup(part, { progress: () => 0x7fffffff })
renameSync(part, copy)
console.log(`已复制到 ${copy}`)

function fail(message) {
  console.error(message)
  process.exit(1)
}
