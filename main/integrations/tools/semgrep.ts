// The adapter for Semgrep, which scans code on this computer. An account is optional. Its test scans a small file that has exactly
// one finding, and needs no network.

import { statSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { z } from 'zod'
import { objectIn } from '../../../common/json'
import type { Env } from '../../core/platform'
import { explainFailure, firstLine, type OutputStream, redact, run, tildify } from '../../core/process'
import { inTemporaryFolder } from '../../core/temporary-folder'
import { timed } from '../../core/time-limit'
import { askVersion, binaryPath, detectBinaries } from '../programs/binaries'
import { type InstallSpec, runInstaller } from '../programs/installers'
import { runSignIn, signInOutcome } from '../programs/sign-in'
import { programRows, toolStatus } from '../programs/status'
import { latestOnPypi } from '../programs/versions'
import type { ToolAdapter, ToolAuth, Verification } from '../tool-adapter'
import { NO_ANSWER, seconds } from './test-prompt'

const PACKAGE = 'semgrep'
const SITE = 'semgrep.dev'
const ACCOUNT = 'Semgrep AppSec Platform'
/**
 * The sentence for a timeout in `testScan` names 2 minutes, so the two have to change together.
 */
const SCAN_MS = 2 * 60_000
const TEST_RULE_ID = 'plovin-connection-check'

/**
 * Turns off Semgrep's own look for a newer version. Detection, sign-in and scans spread it after
 * the caller's variables, so it wins over a value set there.
 */
const QUIET: Env = { SEMGREP_ENABLE_VERSION_CHECK: '0' }

const INSTALL: InstallSpec = {
  uv: { pkg: PACKAGE },
  pipx: { pkg: PACKAGE },
  brew: { formula: PACKAGE },
  env: QUIET,
}

/**
 * Takes a line that holds nothing but the version, such as `1.140.0`, so other lines in the output
 * don't matter.
 */
const findVersion = askVersion(output => /^(\d+\.\d+\.\d+)\s*$/m.exec(output)?.[1])

export const semgrep: ToolAdapter = {
  toolId: 'semgrep',
  cli: 'semgrep',
  // The whole host has to be equal, so subdomains don't count.
  isTrustedAuthHost: host => host === SITE,

  async detect(env) {
    const markers = { uv: PACKAGE, pipx: PACKAGE }
    const binaries = await detectBinaries('semgrep', { ...env, ...QUIET }, markers, findVersion)
    // PyPI is asked only when a binary is ready, so this waits for the detection above. The
    // request and the reading of the account don't depend on each other and run together.
    const [latest, auth] = await Promise.all([
      binaries.state === 'ready' ? latestOnPypi(PACKAGE) : null,
      readAccount(env),
    ])
    const signedIn = auth.state === 'signed_in'
    return toolStatus(semgrep, INSTALL, env, {
      binaries,
      auth,
      latest,
      step2: 'account',
      signInModes: signedIn ? [] : [{ mode: 'browser', label: 'Sign in to Semgrep' }],
      probeLabel: 'Run a test scan',
    })
  },

  install: (method, current, context) => runInstaller(INSTALL, method, current, context),

  async signIn(_, current, context, onPrompt) {
    const quiet = { ...context, env: { ...context.env, ...QUIET } }
    // The dot is escaped to stand for itself; `replace` changes just the first one, which is
    // enough for this host. `\b` lets `/login?x=1` through but not `/logins`.
    const acceptUrl = (url: string) => new RegExp(`^https://${SITE.replace('.', '\\.')}/login\\b`).test(url)
    // `semgrep login` refuses to run outside an interactive terminal unless it has this flag.
    const args = ['login', '--override-tty']
    const result = await runSignIn(binaryPath(current), args, quiet, { acceptUrl }, onPrompt)
    return signInOutcome(
      result,
      output =>
        /Failed to login/i.test(output) && 'The sign-in wasn’t approved within 3 minutes. Start it again.',
    )
  },

  // The scan shows that the program works, while the account part is taken from the given status
  // and isn't tested. A good result reads like "Semgrep 1.140.0 · Community rules (not signed in)
  // · test scan found the planted issue in 1.2 s". A failed one leaves the account out.
  async verify({ binary, auth, product }, env) {
    const scan = await testScan(binaryPath({ binary, product }), env)
    const program = `Semgrep ${binary?.version ?? ''}`.trim()
    const account =
      auth.state === 'signed_in' ? `signed in to ${auth.label ?? ACCOUNT}` : 'Community rules (not signed in)'
    const message = scan.ok ? `${program} · ${account} · ${scan.message}` : `${program}: ${scan.message}`
    return { ...scan, message }
  },

  async probe(current, { env, signal, emit }) {
    emit({ type: 'command', command: 'semgrep scan --config rule.yaml --json --metrics=off target.py' })
    const scan = await testScan(binaryPath(current), env, {
      signal,
      // The report is JSON, which nobody reads: a line below says what it found.
      onShown: (stream, text) =>
        (stream === 'stderr' || !text.startsWith('{')) && emit({ type: 'line', stream, text }),
    })
    const { ok, latencyMs: durationMs } = scan
    const finding = `1 finding (${TEST_RULE_ID}) in target.py`
    emit({ type: 'line', stream: ok ? 'stdout' : 'stderr', text: ok ? finding : scan.message })
    // The code follows from the verdict on the report, not from Semgrep's own exit code. A scan
    // that ran to its end but found nothing is shown as 1.
    emit({ type: 'exit', code: ok ? 0 : 1, ok })
    const passed = `Scanned a planted file offline in ${seconds(durationMs)}: 1 finding, as expected`
    const reply = ok ? `${TEST_RULE_ID} in target.py` : ''
    // `NO_ANSWER` comes first so that the fields after it replace its defaults. Model, session,
    // tokens and cost stay null, as a scan has none.
    return { ...NO_ANSWER, ok, reply, durationMs, message: ok ? passed : scan.message }
  },

  configFor: status => ({
    ...programRows(status),
    account: status.auth.state === 'signed_in' ? (status.auth.label ?? ACCOUNT) : 'None (Community rules)',
  }),
}

// ── Account ──────────────────────────────────────────────────────────────────────────────────────────────────────

/** Looks whether there is a token, without reading it. */
async function readAccount(env: Env): Promise<ToolAuth> {
  const signedIn = (detail: string): ToolAuth => ({ state: 'signed_in', label: ACCOUNT, detail })
  // The variable is looked at before the file, so with both set, the detail names the variable.
  if (env.SEMGREP_APP_TOKEN) return signedIn('SEMGREP_APP_TOKEN is set in your shell')
  const file = settingsFile(env)
  // A file that is missing or can't be read counts as empty, which leads to signed out.
  const settings = await readFile(file, 'utf8').catch(() => '')
  // Only spaces and tabs may stand before the value. With `\s*`, an empty `api_token:` would match
  // the text of the next line.
  if (/^api_token:[ \t]*\S/m.test(settings)) return signedIn(`Token saved in ${tildify(file)}`)
  const detail =
    'Scans use the Community rules. Signing in adds the Pro engine and your organization’s rules and policies.'
  return { state: 'signed_out', label: null, detail }
}

/**
 * `SEMGREP_SETTINGS_FILE` wins, even when no such file exists. Next comes `XDG_CONFIG_HOME`, but
 * only if it is an existing folder: `/tmp/xdg` gives `/tmp/xdg/.semgrep/settings.yml`. Otherwise
 * the home folder is used.
 */
function settingsFile(env: Env): string {
  const configFolder = env.XDG_CONFIG_HOME
  const hasConfigFolder =
    !!configFolder && statSync(configFolder, { throwIfNoEntry: false })?.isDirectory() === true
  const folder = hasConfigFolder ? configFolder : homedir()
  return env.SEMGREP_SETTINGS_FILE || join(folder, '.semgrep', 'settings.yml')
}

// ── Test scan ────────────────────────────────────────────────────────────────────────────────────────────────────

const RULE = `rules:
  - id: ${TEST_RULE_ID}
    languages: [python]
    severity: WARNING
    message: Plovin connection check
    pattern: eval(...)
`
/**
 * The rule's pattern matches one call here, the `eval` in the second line. Another `eval` would
 * make two findings, and `testScan` accepts exactly one.
 */
const TARGET = 'user = input()\nresult = eval(user)\n'

/**
 * A missing or malformed list becomes an empty one, so `{}` is a valid report with no findings.
 * Parsing fails only when there is no object at all.
 */
const ScanReport = z.object({
  results: z.array(z.object({ check_id: z.string().catch('') })).catch([]),
  errors: z.array(z.object({ message: z.string().catch('') })).catch([]),
})

/**
 * Runs Semgrep on the two files in a temporary folder and judges it by its report. Failed scans
 * come back as a result with `ok: false`, so `verify` and `probe` can both use the message
 * directly.
 */
const testScan = (
  bin: string,
  env: Env,
  watch: { signal?: AbortSignal; onShown?: (stream: OutputStream, text: string) => void } = {},
): Promise<Verification> =>
  inTemporaryFolder('semgrep', async cwd => {
    await Promise.all([writeFile(join(cwd, 'rule.yaml'), RULE), writeFile(join(cwd, 'target.py'), TARGET)])
    const quiet = ['--json', '--metrics=off', '--disable-version-check', '--quiet']
    const args = ['scan', '--config', 'rule.yaml', ...quiet, 'target.py']
    const options = { cwd, env: { ...env, ...QUIET }, timeoutMs: SCAN_MS, ...watch }
    const { latencyMs, ...result } = await timed(() => run(bin, args, options))
    const failed = (message: string) => ({ ok: false, latencyMs, message })

    // These two come before the parsing, since a run that was cut short may have left no report or
    // half of one.
    if (result.aborted) return failed('Test scan canceled.')
    if (result.timedOut) return failed('The test scan didn’t finish within 2 minutes.')
    const report = ScanReport.safeParse(objectIn(result.stdout)).data
    if (!report) return failed(explainFailure(result))
    // Semgrep puts the path of the rule file before the id, as in
    // `tmp.abc.plovin-connection-check`, so only the end is compared.
    const findings = report.results.filter(({ check_id: id }) => id.endsWith(TEST_RULE_ID)).length
    if (findings !== 1) {
      // An empty error message falls through to the count as well, because of `||`. The message is
      // redacted before its first line is taken.
      const reason =
        firstLine(redact(report.errors[0]?.message ?? '')) || `found ${findings} issues instead of 1`
      return failed(`The test scan didn’t work: ${reason}`)
    }
    return { ok: true, latencyMs, message: `test scan found the planted issue in ${seconds(latencyMs)}` }
  })
