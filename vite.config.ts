import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

const root = import.meta.dirname
const out = process.env.BUILD_OUT ?? `${root}/dist/build`

/** Packages with binaries of their own, which can't be put into one file. */
const external = ['libsql', '@napi-rs/keyring', 'sharp']

/**
 * One build, four parts: the screens, the main process, the script that puts the bridge into the page, and the
 * services alone. Libraries go into the bundles: loaded from node_modules/ they would double the time to start.
 */
export default defineConfig({
  root: `${root}/renderer`,
  base: './',
  plugins: [react()],
  // A library of the reports reads this from a file beside it, unless it is told that it is in a browser.
  resolve: {
    alias: { '#binary-trie': `${root}/node_modules/unicode-properties/binaryTrie.browser.js` },
  },
  build: { emptyOutDir: true, target: 'es2023' },
  environments: {
    client: { build: { outDir: `${out}/renderer`, chunkSizeWarningLimit: 1000 } },
    main: {
      consumer: 'server',
      resolve: { noExternal: true, external },
      build: {
        outDir: `${out}/main`,
        ssr: true,
        target: 'node20',
        copyPublicDir: false,
        rolldownOptions: {
          input: {
            index: `${root}/main/index.ts`,
            services: `${root}/services/main.ts`,
            // An installation has no libraries for it beside it, as a checkout does.
            'mcp-bridge': `${root}/bridge-tool/mcp-bridge.mjs`,
            'compare-worker': `${root}/services/pipeline/compare-worker.ts`,
            'trace-worker': `${root}/main/stages/design/logos/tracing/worker.ts`,
            'design-worker': `${root}/main/stages/design/pen-dev/worker.ts`,
          },
        },
      },
    },
    page: {
      build: {
        outDir: `${out}/page`,
        copyPublicDir: false,
        lib: {
          entry: `${root}/main/core/bridge/page.ts`,
          formats: ['iife'],
          name: 'bridgeScript',
          fileName: () => 'page.js',
        },
      },
    },
  },
  builder: {},
})
