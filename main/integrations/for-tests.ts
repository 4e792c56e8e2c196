// For the tests of everything that works with tools: stand-ins for the programs, a home folder, and what an operation
// that the user watches is given.

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { findBrowser } from '../../scripts/browser.mjs'
import { programDoubles } from '../../test/doubles/programs'
import { loadConfig, setConfig } from '../core/config'
import { fakeShell } from '../core/for-tests/fake-shell'
import { setShell } from '../core/shell'
import type { TerminalStep, ToolContext } from './tool-adapter'
import { setVaskSource } from './tools/vask/package'

/** The named programs are installed, and npm, which is often asked for releases. All is gone when the test ends. */
export function testTools(...names: string[]) {
  const folder = mkdtempSync(join(tmpdir(), 'tools été '))
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 })
  })
  const programs = programDoubles(folder, ['npm', ...names])
  const shell = fakeShell(join(folder, 'user'))
  setShell(shell)
  setConfig(loadConfig({ PLOVIN_ENV: 'test', PLOVIN_SHELL_ENV: 'inherit' }))
  setVaskSource(join(import.meta.dirname, '..', '..', 'vask'))
  // The application takes the user's home folder from its own environment.
  for (const [name, value] of Object.entries(programs.env)) vi.stubEnv(name, value)
  return { ...programs, folder, home: programs.env.HOME!, shell }
}

/** Playwright finds no browser of its own until one is downloaded, and then drives the one of this machine. */
export function testBrowser(executable = findBrowser()) {
  const tools = testTools('playwright-mcp')
  const env: Record<string, string> = {
    ...tools.env,
    // Without one, Chromium takes four seconds to leave a folder whose name has an accent.
    LANG: 'C.UTF-8',
    PLAYWRIGHT_BROWSERS_PATH: join(tools.folder, 'browsers'),
    ...(executable && { PLAYWRIGHT_MCP_EXECUTABLE_PATH: executable }),
  }
  return { ...tools, env, bin: join(tools.folder, 'bin/playwright-mcp') }
}

/** `steps` shows what the terminal panel gets; `type` is what the user types there. */
export function testContext(env: Record<string, string>) {
  const stop = new AbortController()
  // A test that fails must not leave a program behind.
  onTestFinished(() => stop.abort())
  const steps: TerminalStep[] = []
  let write: ((text: string) => void) | null = null
  const context: ToolContext = {
    env,
    signal: stop.signal,
    emit: step => void steps.push(step),
    setInput: given => {
      write = given
    },
  }
  const lines = () => steps.flatMap(step => (step.type === 'line' ? step.text : []))
  return { context, steps, lines, cancel: () => stop.abort(), type: (text: string) => write?.(text) }
}
