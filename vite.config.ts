import { readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { brotliCompressSync, constants, gzipSync } from 'node:zlib'
import { gzipAsync } from '@gfx/zopfli'
import { defineConfig, type Plugin } from 'vite'

/** The client's pages; in development there is one more, which shows every piece of the kit. */
const PAGES = ['index', 'local', 'admin', 'audit', 'checkin'].map((name) => `client/${name}.html`)

/** What every session begins with, beside the list of screens. */
const SESSION = [
  'subsystems',
  'shell/requests/unanswered',
  'shell/words/demo-words',
  'shell/storage/half-written',
  'workbench/workbench',
  'workbench/staff-workbench',
]

/** What has loaded before needn't be named once more for each screen: the first page's files, and then the session's. */
const WITH_PAGE = /\b(local|shell|theme)-[\w-]{8}\.js$/
const WITH_SESSION = /\b(subsystems|kit|rolldown-runtime)-[\w-]{8}\.js$/
const isThere = (file: string, host: string) =>
  WITH_PAGE.test(file) || (WITH_SESSION.test(file) && !WITH_PAGE.test(host))

export default defineConfig(({ command }) => ({
  root: 'client',
  base: '/factory/',
  define: {
    BACKEND_ORIGIN: JSON.stringify(process.env.BACKEND_ORIGIN ?? ''),
    // The map service whose marker page shows a position; without one, positions have no link.
    MAP_ORIGIN: JSON.stringify(process.env.MAP_ORIGIN ?? ''),
    // The place that a form's location field takes when the device can't tell its position.
    FALLBACK_ADDRESS: JSON.stringify(process.env.FALLBACK_ADDRESS ?? ''),
    FALLBACK_COORDINATE: JSON.stringify(process.env.FALLBACK_COORDINATE ?? ''),
    // What the about page and the service-provider centre say about the platform's operator.
    OPERATOR_INFO: JSON.stringify({
      name: process.env.OPERATOR_NAME ?? '',
      business: process.env.OPERATOR_BUSINESS ?? '',
      place: process.env.OPERATOR_PLACE ?? '',
      phone: process.env.OPERATOR_PHONE ?? '',
      mail: process.env.OPERATOR_MAIL ?? '',
      icp: process.env.FILING_ICP ?? '',
      appFiling: process.env.FILING_APP ?? '',
      policeFiling: process.env.FILING_POLICE ?? '',
    }),
  },
  build: {
    outDir: '../dist/client',
    emptyOutDir: true,
    target: 'es2022',
    assetsInlineLimit: 0,
    modulePreload: {
      polyfill: false,
      resolveDependencies: (_, files, { hostId, hostType }) =>
        hostType === 'js' ? files.filter((file) => !isThere(file, hostId)) : files,
    },
    rolldownOptions: {
      input: command === 'build' ? [...PAGES, 'client/splash.ts'] : undefined,
      checks: { bundlerTimings: false },
    },
  },
  plugins: [withoutSchemas(), behindSplash(), fewFiles(), loadAhead(), compress()],
}))

/** A file of api/ with schemas would bring their whole library to every device that loads it. */
function withoutSchemas(): Plugin {
  return {
    name: 'without-schemas',
    enforce: 'pre',
    resolveId: {
      filter: { id: /^@sinclair\// },
      handler(_, importer) {
        this.error(`The client imports values from ${importer}. Schemas stay on the back end.`)
      },
    },
  }
}

/**
 * On a slow line, each small file takes as long as a large one. So what the sign-in card needs is one file, and what every
 * session begins with is another. Beside each of them is what further pages need of it.
 */
function fewFiles(): Plugin {
  const files = new Map<string, string>()
  return {
    name: 'few-files',
    apply: 'build',
    config: () => ({
      build: {
        rolldownOptions: {
          output: {
            codeSplitting: {
              groups: [{ name: (id) => files.get(id), includeDependenciesRecursively: false }],
            },
          },
        },
      },
    }),
    buildEnd() {
      const neededBy = (...names: string[]) => {
        const all = new Set(names.map((name) => join(import.meta.dirname, `client/${name}.ts`)))
        for (const id of all) for (const each of this.getModuleInfo(id)?.importedIds ?? []) all.add(each)
        return all
      }
      const elsewhere = neededBy('admin', 'meetings/centre/checkin-page')
      files.clear()
      for (const id of neededBy(...SESSION)) files.set(id, elsewhere.has(id) ? 'kit' : 'subsystems')
      for (const id of neededBy('main')) files.set(id, elsewhere.has(id) ? 'theme' : 'shell')
      // Other files import from the shell, and none of them may start the application.
      files.delete(join(import.meta.dirname, 'client/main.ts'))
    },
  }
}

/** The splash page is the application page behind a cover, so that a phone loads one page in place of two. */
function behindSplash(): Plugin {
  return {
    name: 'behind-splash',
    transformIndexHtml: {
      order: 'pre',
      handler(html, { path }) {
        if (path !== '/index.html') return html
        const [cover] = html.match(/<section.*<\/section>/s)!
        const page = readFileSync(join(import.meta.dirname, 'client/local.html'), 'utf8')
        return page.replace('<body>', `<body>${cover}`)
      },
    },
  }
}

/** The splash page's own script comes before all others, and has what a session begins with loaded for whoever has one. */
function loadAhead(): Plugin {
  return {
    name: 'load-ahead',
    transformIndexHtml: {
      order: 'post',
      handler(html, { path, bundle }) {
        if (path !== '/index.html') return []
        const parts = Object.values(bundle ?? {}).filter((part) => part.type === 'chunk')
        const named = (name: string) => parts.find((part) => part.name === name)
        const subsystems = named('subsystems')
        const session = [subsystems, ...parts.filter((part) => subsystems?.imports.includes(part.fileName))]
          .flatMap((part) => (part ? [part.fileName, ...part.viteMetadata!.importedCss] : []))
          .filter((file) => !html.includes(file))
          .map((file) => ({
            tag: 'link',
            attrs: {
              class: 'session',
              href: `/factory/${file}`,
              as: file.endsWith('.css') ? 'style' : 'script',
              crossorigin: true,
            },
            injectTo: 'head' as const,
          }))
        const src = `/factory/${named('splash')?.fileName ?? 'splash.ts'}`
        return [{ tag: 'script', attrs: { type: 'module', async: true, src }, injectTo: 'body' }, ...session]
      },
    },
  }
}

/** Compresses each built file once, so that the server only has to send it. */
function compress(): Plugin {
  return {
    name: 'compress',
    apply: 'build',
    async writeBundle({ dir }, bundle) {
      const pages = Object.values(bundle).filter(({ fileName }) => fileName.endsWith('.html'))
      const linked = pages.map((page) => ('source' in page ? String(page.source) : '')).join()
      for (const entry of readdirSync(dir!, { recursive: true, withFileTypes: true })) {
        if (!/\.(html|js|css|svg|json|wasm|webmanifest)$/.test(entry.name)) continue
        const path = join(entry.parentPath, entry.name)
        const bytes = readFileSync(path)
        // The best quality would add seconds to each build for the large readers of files, which few people load.
        const params = { [constants.BROTLI_PARAM_QUALITY]: bytes.length > 300_000 ? 9 : 11 }
        // Brotli would take seconds for the scanner's decoder.
        if (!entry.name.endsWith('.wasm')) writeFileSync(`${path}.br`, brotliCompressSync(bytes, { params }))
        // What a page begins with is worth the slower way to pack it, which saves another twentieth.
        const packed = linked.includes(`assets/${entry.name}"`)
          ? await gzipAsync(bytes, {})
          : gzipSync(bytes, { level: 9 })
        writeFileSync(`${path}.gz`, packed)
      }
    },
  }
}
