/*
 * Starts the services through the real npm, ends npm alone, and waits until the server stops
 * answering.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'

test.skipIf(process.platform === 'win32')(
  'the end of npm is the end of the server that it started',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'npm-'))
    // Port 0 lets the system choose a free one, so the address has to be read from the output.
    // Detached, npm leads a process group of its own, which the cleanup can end as a whole.
    const npm = spawn('npm', ['run', 'services'], {
      cwd: join(import.meta.dirname, '..'),
      env: { ...process.env, PLOVIN_SERVICES_FOLDER: folder, PLOVIN_SERVICES_LISTEN: '127.0.0.1:0' },
      stdio: ['ignore', 'pipe', 'inherit'],
      detached: true,
    })
    onTestFinished(() => {
      try {
        // A negative id stands for npm with all that it has started.
        process.kill(-(npm.pid ?? 0), 'SIGKILL')
      } catch {
        // All of them have ended already.
      }
      rmSync(folder, { recursive: true, force: true })
    })

    let output = ''
    npm.stdout.setEncoding('utf8').on('data', text => {
      output += text
    })
    const address = () => /PLOVIN_PIPELINE_API_URL=(\S+)/.exec(output)?.[1]
    await expect.poll(address).toBeTruthy()
    // Without this answer, a server that never ran would pass as gone below.
    expect((await fetch(`${address()}/health`)).status).toBe(200)

    // Reaches npm only, not its group. The server looks for a changed parent every 300 ms, so its
    // end is polled for.
    npm.kill('SIGTERM')
    await once(npm, 'exit')
    const serverState = () =>
      fetch(`${address()}/health`).then(
        () => 'answers',
        () => 'gone',
      )
    await expect.poll(serverState).toBe('gone')
  },
)
