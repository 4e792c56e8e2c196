import { createHash } from 'node:crypto'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import react from '@vitejs/plugin-react'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig, type Plugin } from 'vitest/config'
import { BaseSequencer } from 'vitest/node'
import { findBrowser } from './scripts/browser.mjs'
import { findPostgres } from './scripts/postgres.mjs'
import { JOURNEY_MS, PATIENCE_MS, TEST_MS } from './test/patience.mjs'

const root = import.meta.dirname
const browser = findBrowser()

/** Tests that can't do without an installed browser. Where there is none, they are left out. */
const WITH_BROWSER = [
  'main/deploy/checks/browser-check.test.ts',
  'main/deploy/publish/publish.test.ts',
  'main/integrations/tools/playwright/playwright.test.ts',
  'main/mcp-support/support/tools/screenshot.test.ts',
  'main/session/sign-in/browser.test.ts',
  'main/shell/browser/browser.test.ts',
  'main/shell/private-page.test.ts',
  'main/shell/process.test.ts',
  'main/shell/shell.test.ts',
  'main/stages/checks/kinds/playwright/playwright.test.ts',
  'main/stages/design/logos/clean.test.ts',
  'main/stages/release/afterwards/validate.test.ts',
  'main/stages/validation/**/*.test.ts',
  'renderer/**/*.test.tsx',
  'services/accounts/portal/portal.test.ts',
  'test/journeys/**',
]

const exclude = ['**/node_modules/**', '**/dist/**', ...(browser ? [] : WITH_BROWSER)]

/** One bad moment of a shared machine is no finding there; at a desk it is worth a look. */
const retry = process.env.CI ? 1 : 0

const limits = {
  testTimeout: TEST_MS,
  hookTimeout: TEST_MS,
  expect: { poll: { timeout: PATIENCE_MS } },
}

/**
 * Tests that start a Docker engine. Its networks come and go, and each time a browser breaks off what it is loading: so these
 * never run beside the screens.
 */
const ON_HOSTS = [
  'connectors/docker',
  'deploy/host',
  'deploy/way-back',
  'stages/release/afterwards/stops',
  'stages/release/routes/docker',
  'stages/checks/kinds/docker',
  'stages/release/drive',
  'stages/release/record/on-host',
  'stages/test-deploy/diagnosis/host',
  'stages/test-deploy/drive',
].map(folder => `main/${folder}/**/*.test.ts`)

/** All that the screens and their tests import from packages. */
const PAGE_LIBRARIES = [
  'axe-core',
  'lucide-react',
  'react',
  'react-dom',
  'react-dom/client',
  'react-markdown',
  'react-router',
  'react-router/dom',
  'react/jsx-dev-runtime',
  'remark-gfm',
  'vitest-browser-react',
]

let isKeyDefined = false

/**
 * The test runner keeps what it has made of a file for the next run. That names the files which it imports, and they may be
 * elsewhere by then: so all is made anew as soon as any file has another name.
 */
const keepsWhileNamesStay: Plugin = {
  name: 'keeps-while-names-stay',
  configureVitest({ experimental_defineCacheKeyGenerator: defineKey }) {
    // Once for all projects: with another number of them, every key would be another one.
    if (isKeyDefined) return
    isKeyDefined = true
    const folders = ['main', 'renderer', 'services', 'common', 'test', 'scripts']
    const names = folders.map(folder => readdirSync(join(root, folder), { recursive: true }).sort())
    const key = createHash('sha1').update(names.join()).digest('hex')
    defineKey(() => key)
  },
}

type Files = Parameters<BaseSequencer['sort']>[0]

/** Tests that take long, whatever the size of their file: those with whole stages, and the longest, from premise to production. */
const LONG = [/main\/(?:stages|deploy|team)\//, /journeys\/[^/]*road[^/]*$/]

/** Begins with the files that take longest: at the end, everything would wait for them alone. */
class LongestFirst extends BaseSequencer {
  override async sort(files: Files): Promise<Files> {
    const length = ({ moduleId }: Files[number]) => LONG.findLastIndex(kind => kind.test(moduleId))
    return (await super.sort(files)).sort((one, other) => length(other) - length(one))
  }
}

/**
 * Everything but the screens runs in Node.js, the screens in the installed browser. They take turns: a browser that has
 * to share the machine with everything else is too slow to be tested.
 */
export default defineConfig({
  root,
  test: {
    sequence: { sequencer: LongestFirst },
    // Only here it counts, for all projects.
    browser: { connectTimeout: PATIENCE_MS },
    projects: [
      {
        root,
        plugins: [keepsWhileNamesStay],
        test: {
          name: 'units',
          // One file of tests can need a thousand others. What one project has made of them serves the next one too.
          experimental: { fsModuleCache: true },
          retry,
          include: ['**/*.test.ts'],
          exclude: [
            ...exclude,
            'renderer/**',
            'test/journeys/**',
            'test/agents/**',
            'test/deploy-host/**',
            ...ON_HOSTS,
          ],
          provide: { postgres: null },
          globalSetup: ['test/shared-folder.ts'],
          setupFiles: ['test/wait-patiently.ts'],
          ...limits,
        },
      },
      // What the screens work out without drawing: functions without a state, so files can share what they load.
      {
        root,
        plugins: [keepsWhileNamesStay],
        test: {
          name: 'logic',
          experimental: { fsModuleCache: true },
          isolate: false,
          retry,
          include: ['renderer/**/*.test.ts'],
          exclude,
          ...limits,
        },
      },
      // The services once more, on the database that a team's server has.
      ...(findPostgres()
        ? [
            {
              root,
              plugins: [keepsWhileNamesStay],
              test: {
                name: 'postgres',
                experimental: { fsModuleCache: true },
                retry,
                include: ['services/**/*.test.ts'],
                exclude,
                globalSetup: ['test/postgres-server.ts', 'test/second-server.ts'],
                setupFiles: ['test/wait-patiently.ts'],
                ...limits,
              },
            },
          ]
        : []),
      {
        root,
        plugins: [react()],
        // All at once: a library that is found in the middle of the run would be loaded beside its own older copy.
        optimizeDeps: { include: PAGE_LIBRARIES },
        test: {
          name: 'screens',
          retry,
          sequence: { groupOrder: 1 },
          ...limits,
          include: ['renderer/**/*.test.tsx'],
          exclude,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: browser ? { executablePath: browser } : {} }),
            instances: [{ browser: 'chromium', viewport: { width: 1440, height: 900 } }],
          },
        },
      },
      {
        root,
        plugins: [keepsWhileNamesStay],
        test: {
          name: 'hosts',
          experimental: { fsModuleCache: true },
          retry,
          sequence: { groupOrder: 2 },
          include: ['test/deploy-host/**/*.test.ts', ...ON_HOSTS],
          exclude,
          globalSetup: ['test/shared-folder.ts'],
          setupFiles: ['test/wait-patiently.ts'],
          ...limits,
        },
      },
      // The real coding agents: `npm run test:agents`.
      ...(process.env.PLOVIN_REAL_AGENTS
        ? [
            {
              root,
              test: {
                name: 'agents',
                include: ['test/agents/**/*.test.ts'],
                exclude,
                globalSetup: ['test/shared-folder.ts'],
                setupFiles: ['test/wait-patiently.ts'],
                ...limits,
              },
            },
          ]
        : []),
      // The built application. Its journeys mostly wait: for agents, for a host, for each other's services.
      {
        root,
        test: {
          name: 'journeys',
          retry,
          sequence: { groupOrder: 3 },
          include: ['test/journeys/**/*.test.ts'],
          exclude,
          maxWorkers: 4,
          ...limits,
          testTimeout: JOURNEY_MS,
        },
      },
    ],
  },
})
