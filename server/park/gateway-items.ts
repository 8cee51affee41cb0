/** What gateways report comes as a list. One bad item must not cost the others: a fire may be among them. */
import { type Static, type TSchema, Type } from '@sinclair/typebox'
import { TypeCompiler } from '@sinclair/typebox/compiler'

export const Items = Type.Array(Type.Unknown(), { title: 'items', maxItems: 1000 })

/** `take` stores one item, or answers why it doesn't. */
type Take<Item> = (item: Item) => Promise<string | void>

/** Makes a function that goes through a list and tells the gateway how many items were taken, and why others weren't. */
export function itemsOf<Schema extends TSchema>(schema: Schema) {
  const checker = TypeCompiler.Compile(schema)
  return async (items: unknown[], take: Take<Static<Schema>>) => {
    const skipped: { index: number; msg: string }[] = []
    for (const [index, item] of items.entries()) {
      const msg = checker.Check(item)
        ? await take(item)
        : `${checker.Errors(item).First()?.path.slice(1) || '内容'} 格式不正确`
      if (msg) skipped.push({ index, msg })
    }
    return { accepted: items.length - skipped.length, skipped }
  }
}
