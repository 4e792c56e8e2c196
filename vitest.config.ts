import { existsSync } from 'node:fs'
import react from '@vitejs/plugin-react'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { findBrowser } from './scripts/browser.mjs'

const root = import.meta.dirname
const ignored = ['**/node_modules/**', '**/dist/**']
const browser = findBrowser()

/** Units run in Node.js, screens in the installed browser, and journeys drive the built application. */
export default defineConfig({
  root,
  test: {
    projects: [
      {
        root,
        test: {
          name: 'units',
          include: ['**/*.test.ts'],
          exclude: [...ignored, 'renderer/**/*.screen.test.ts', 'test/journeys/**'],
        },
      },
      {
        root,
        plugins: [react()],
        test: {
          name: 'screens',
          include: ['renderer/**/*.test.tsx'],
          exclude: ignored,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: browser ? { executablePath: browser } : {} }),
            instances: [{ browser: 'chromium', viewport: { width: 1440, height: 900 } }],
          },
        },
      },
      ...(existsSync(`${root}/test/journeys`)
        ? [
            {
              root,
              test: {
                name: 'journeys',
                include: ['test/journeys/**/*.test.ts'],
                exclude: ignored,
                fileParallelism: false,
                testTimeout: 60_000,
                hookTimeout: 60_000,
              },
            },
          ]
        : []),
    ],
  },
})
