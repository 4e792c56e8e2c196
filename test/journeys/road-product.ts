// What the agent builds on the whole road: a product that runs in a container, with one test that fails at first.

import { join } from 'node:path'

/** The checks' tools come from here, so that the product is installed without a registry. */
const MODULES = join(import.meta.dirname, '..', '..', 'node_modules')

/** The test wants "Welcome", and an agent has to mend it. */
export const GREETING = `export const greet = guest => 'Hello, ' + guest\n`

const SERVER = `import { createServer } from 'node:http'
const page = body => '<!doctype html><html lang="en"><title>Guest book</title>' + body
const PAGES = {
  '/': page('<h1>Guest book</h1><a href="/sign-in">Sign in</a>'),
  '/sign-in': page('<h1>Sign in</h1><form method="post"><label>Password <input type="password"></label></form>'),
}
process.on('SIGTERM', () => process.exit())
createServer(({ url }, answer) => {
  answer.writeHead(PAGES[url] ? 200 : 404, { 'content-type': 'text/html' }).end(PAGES[url] ?? 'Not found')
}).listen(3000)
`

/** The files of the product, by their paths. */
export const PRODUCT: Record<string, string> = {
  // It is built from the only image that the host has.
  Dockerfile: 'FROM node:22-slim\nWORKDIR /app\nCOPY . .\nEXPOSE 3000\nCMD ["node", "server.js"]\n',
  'server.js': SERVER,
  'greet.js': GREETING,
  'greet.test.js': `import { expect, test } from 'vitest'
import { greet } from './greet.js'

test('guests are welcome', () => expect(greet('Ana')).toBe('Welcome, Ana'))
`,
  'eslint.config.js': `export default [{ rules: { 'no-debugger': 'error' } }]\n`,
  '.gitignore': 'node_modules\n',
  '.dockerignore': 'node_modules\n.git\n',
  '.npmrc': 'package-lock=false\n',
  '.env.example': 'PORT=3000\n',
  'package.json': JSON.stringify({
    name: 'guest-book',
    private: true,
    type: 'module',
    devDependencies: Object.fromEntries(
      ['eslint', 'vitest'].map(name => [name, `file:${join(MODULES, name)}`]),
    ),
  }),
}
