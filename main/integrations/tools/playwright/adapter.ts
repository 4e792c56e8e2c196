// The adapter for Playwright's MCP server, with which the testing stages and the agents drive a headless browser. In place of a
// sign-in, it installs a browser when there is none.

import type { ConnectorStatus } from '../../../../common/connections'
import { productOf } from '../../../../common/tools'
import { blankStatus } from '../../connector'
import { askVersion, binaryPath, detectBinaries } from '../../programs/binaries'
import { type InstallSpec, runInstaller } from '../../programs/installers'
import { runShown } from '../../programs/run-shown'
import { programRows, toolStatus } from '../../programs/status'
import { latestOnNpm } from '../../programs/versions'
import type { ToolAdapter, ToolStatus } from '../../tool-adapter'
import { NO_ANSWER, seconds } from '../test-prompt'
import { browserAuth, INSTALL_ARGS, readBrowsers } from './browsers'
import { DOWNLOAD_MS, downloadOutcome } from './download'
import { type BrowserTest, roundTrip } from './round-trip'
import { browserOption } from './server'

const PACKAGE = '@playwright/mcp'
const INSTALL: InstallSpec = { npm: { pkg: PACKAGE } }

/**
 * Takes "0.0.86" from the line "Version 0.0.86".
 */
const findVersion = askVersion(output => /^Version (\S+)/m.exec(output)?.[1])

export const playwright: ToolAdapter = {
  toolId: 'playwright',
  cli: 'playwright-mcp',

  // Reports the program and the browser separately: the program can be ready while `auth` says
  // "signed_out" because there is no browser to drive. The browsers are looked up only when the
  // program is ready, since finding Chrome for Testing means running it.
  async detect(env) {
    const binaries = await detectBinaries('playwright-mcp', env, { npm: PACKAGE }, findVersion)
    const isReady = binaries.state === 'ready'
    const product = productOf('playwright')
    const [latest, browsers] = await Promise.all([
      isReady ? latestOnNpm(PACKAGE, env) : undefined,
      isReady ? readBrowsers(binaryPath({ ...binaries, product }), env) : undefined,
    ])
    // Names the exact build when Playwright tells it, as "Install Chrome for Testing
    // 141.0.7390.37", and otherwise just the product.
    const label = `Install ${browsers?.cft?.label ?? 'Chrome for Testing'}`
    return toolStatus(playwright, INSTALL, env, {
      binaries,
      latest,
      auth: browsers ? browserAuth(browsers) : undefined,
      step2: 'browser',
      signInModes: browsers && !browsers.use ? [{ mode: 'chrome_for_testing', label }] : [],
      probeLabel: 'Open a test page',
    })
  },

  install: (method, current, context) => runInstaller(INSTALL, method, current, context),

  // Signing in means installing Chrome for Testing. The mode is ignored, because `detect` offers
  // no other.
  async signIn(_, current, context) {
    const command = `playwright-mcp ${INSTALL_ARGS.join(' ')}`
    const options = { timeoutMs: DOWNLOAD_MS }
    return downloadOutcome(await runShown(command, binaryPath(current), INSTALL_ARGS, context, options))
  },

  async verify(status, env) {
    const bin = binaryPath(status)
    // Looks again instead of relying on `status`, as a browser may have been installed or removed
    // since `detect`. The message below still comes from the status, where `browserAuth` has put
    // the reason.
    const { use } = await readBrowsers(bin, env)
    if (!use) return { ok: false, latencyMs: 0, message: status.auth.detail ?? 'No browser.' }

    const browserTest = await roundTrip(bin, use.channel, env)
    const { ok, latencyMs, server, tools } = browserTest
    const program = `Playwright MCP ${status.binary?.version ?? ''}`.trim()
    const facts = [
      program,
      `${use.label} (headless)`,
      `${tools.length} tools`,
      `test page in ${seconds(browserTest.pageMs)}`,
    ]
    // The server's status is passed on after a failure too, with the message as its error. The
    // config rows are filled only after a success, so a failed test yields no facts about browser
    // or tools.
    return {
      ok,
      latencyMs,
      message: ok ? facts.join(' · ') : `${program}: ${browserTest.message}`,
      mcp: serverStatus(status, browserTest),
      config: ok
        ? {
            browser: use.label,
            ...(server && { server: `${server.name} ${server.version}`.trim() }),
            tools: String(tools.length),
          }
        : {},
    }
  },

  // Does the same round trip as `verify`, but shows each step as it happens and can be stopped
  // through `signal`. Without a browser it returns before it emits anything, so no command appears
  // that never ran.
  async probe(current, { env, signal, emit }) {
    const bin = binaryPath(current)
    const { use } = await readBrowsers(bin, env)
    if (!use) return { ...NO_ANSWER, durationMs: 0, message: current.auth.detail ?? 'No browser.' }
    const command = `playwright-mcp --headless --isolated --browser ${browserOption(use.channel)}`
    emit({ type: 'command', command })
    const step = (text: string) => emit({ type: 'line', stream: 'stdout', text })
    const { ok, title, latencyMs, pageMs, message } = await roundTrip(bin, use.channel, env, {
      signal,
      step,
    })
    if (!ok) emit({ type: 'line', stream: 'stderr', text: message })
    // The code is derived from the result of the round trip, not taken from the server's process.
    // It comes last, after the error line.
    emit({ type: 'exit', code: ok ? 0 : 1, ok })
    const rendered = `Rendered a test page in ${use.label} (headless) in ${seconds(pageMs)}`
    // The defaults of `NO_ANSWER` go first, so that the fields below override them.
    return {
      ...NO_ANSWER,
      ok,
      reply: title ? `Page Title: ${title}` : '',
      durationMs: latencyMs,
      message: ok ? rendered : message,
    }
  },

  configFor: status => ({
    ...programRows(status),
    ...(status.auth.state === 'signed_in' && status.auth.label && { browser: status.auth.label }),
  }),
}

/**
 * Describes the tested server as a connector. It talks over standard input and output and so has
 * no address: `serverUrl` holds the program's path, or an empty string when no binary is known.
 */
const serverStatus = (status: ToolStatus, { ok, message, server, tools }: BrowserTest): ConnectorStatus =>
  blankStatus({
    toolId: 'playwright',
    kind: 'cli',
    transport: 'stdio',
    serverUrl: status.binary?.path ?? '',
    authorized: ok,
    server,
    tools,
    error: ok ? null : message,
  })
