// Makes the small application a program, as the build makes one of the real application.

import { join } from 'node:path'
import { build } from 'vite'

export async function buildSmallApp(folder: string): Promise<string> {
  await build({
    configFile: false,
    logLevel: 'error',
    build: {
      ssr: join(import.meta.dirname, 'small-app.ts'),
      outDir: folder,
      target: 'node20',
      rolldownOptions: { output: { entryFileNames: 'small-app.mjs' } },
    },
  })
  return join(folder, 'small-app.mjs')
}
