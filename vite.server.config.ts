import { defineConfig, parseAst, type Plugin } from 'vite'

/** The back end, as one file that Node.js runs beside the installed packages. */
export default defineConfig({
  plugins: [quickSpreads()],
  build: {
    ssr: 'server/main.ts',
    outDir: 'dist/server',
    emptyOutDir: true,
    target: 'node20',
    minify: false,
    rolldownOptions: { output: { entryFileNames: 'main.js' } },
  },
})

/**
 * Node.js 20 takes a microsecond for each field after the spread in `{ ...row, qty }`, and makes a new class of objects each time.
 * `{ ...{}, ...row, qty }` is the same without that.
 */
function quickSpreads(): Plugin {
  return {
    name: 'quick-spreads',
    generateBundle(_, files) {
      for (const file of Object.values(files))
        if (file.type === 'chunk') file.code = withQuickSpreads(file.code)
    },
  }
}

function withQuickSpreads(code: string) {
  const starts = spreadsIn(parseAst(code)).toSorted((a, b) => a - b)
  return [0, ...starts].map((start, at) => code.slice(start, starts[at])).join('...{}, ')
}

/** Where the fields of each object begin that is made of another one and has more. */
function spreadsIn(part: unknown): number[] {
  if (typeof part !== 'object' || !part) return []
  const { type, properties, start } = part as { type?: string; properties: { type: string }[]; start: number }
  const isSpread =
    type === 'ObjectExpression' && properties.length > 1 && properties[0]!.type === 'SpreadElement'
  return [...(isSpread ? [start + 1] : []), ...Object.values(part).flatMap(spreadsIn)]
}
