// A small application on the shell, in a process of its own: for tests that kill it, and for the benchmark. It says on
// its output what happens to it, one JSON value a line.

import { readFileSync } from 'node:fs'
import { createShell } from '..'

const { FILES = '', DATA = '', LOCK, BROWSER, VISIBLE } = process.env
const say = (...event: unknown[]) => void process.stdout.write(`${JSON.stringify(event)}\n`)

const size = { width: 1440, height: 900, background: '#0B1220' }
const shell = createShell({
  name: 'plovin-arbenza-test',
  version: '1.0.0',
  packaged: false,
  testMode: true,
  background: !VISIBLE,
  debugPort: null,
  userDataDir: DATA,
  browser: BROWSER || null,
  openCommand: '',
  launchEnv: {},
  bridgeScript: `var bridgeScript = port => ({ ask: (...args) => port.invoke('ask', ...args) })`,
  firstWindow: size,
})
shell.app.on('second-instance', argv => say('second-instance', argv.slice(2)))
shell.app.on('will-quit', () => say('will-quit'))
shell.app.on('window-all-closed', shell.app.quit)

if (!LOCK || (await shell.app.lockInstance())) {
  shell.app.on('ready', () => {
    const text = readFileSync(process.argv[1] ?? '', 'ascii')
    const large = text.repeat(1e6 / text.length)
    // With one typographic character, all of them take twice the room in memory.
    const answers: Record<string, unknown> = { small: 1, large, typographic: `“${large}”` }
    shell.bridge.handle('ask', async (_, question: string, value?: unknown) => {
      if (question === 'pids') return (await shell.system.processes()).map(({ pid }) => pid)
      if (question === 'say') say('page', value)
      return answers[question]
    })
    shell.windows.create({ ...size, minWidth: 1120, minHeight: 720, files: FILES, devServer: null })
  })
} else {
  shell.app.quit()
}
