// The adapter for OpenCode. It has no account of its own, but runs on models of the Plovin Platform or of an Ollama server. So in
// place of a sign-in it shows which of them it uses, and whether that can take turns. `laterAreas()` knows: the code that decides it is
// built on this one, and so can't be imported.

import { TOOL_NAMES } from '../../../common/tools'
import { inTemporaryFolder } from '../../core/temporary-folder'
import { effectiveModel, gatewayKey } from '../../session'
import { laterAreas } from '../later-areas'
import { askVersion, detectBinaries } from '../programs/binaries'
import { type InstallSpec, runInstaller } from '../programs/installers'
import { programRows, toolStatus } from '../programs/status'
import { latestOnNpm } from '../programs/versions'
import type { ToolAdapter, ToolAuth } from '../tool-adapter'
import { TURN_PROMPT, testTurn } from './test-turn'

const PACKAGE = 'opencode-ai'

const INSTALL: InstallSpec = {
  script: { address: 'https://opencode.ai/install', shell: 'bash' },
  npm: { pkg: PACKAGE },
  brew: { formula: 'anomalyco/tap/opencode' },
}

const MARKERS = { npm: PACKAGE, standalone: ['/.opencode/bin/'] }

/**
 * The version may start any line, with or without a "v", and a suffix is dropped: "v1.2.3-beta"
 * becomes "1.2.3".
 */
const findVersion = askVersion(output => /^v?(\d+\.\d+\.\d+)/m.exec(output)?.[1])

export const opencode: ToolAdapter = {
  toolId: 'opencode',
  cli: 'opencode',

  // The provider takes the place of an account here: `readProvider` fills `auth`, so "signed_in"
  // means that some provider can take turns. Without a ready program neither lookup starts, and
  // both values stay undefined.
  async detect(env) {
    const binaries = await detectBinaries('opencode', env, MARKERS, findVersion)
    const isReady = binaries.state === 'ready'
    const [latest, auth] = await Promise.all([
      isReady ? latestOnNpm(PACKAGE, env) : undefined,
      isReady ? readProvider() : undefined,
    ])
    return toolStatus(opencode, INSTALL, env, {
      binaries,
      auth,
      latest,
      step2: 'provider',
      probeLabel: 'Run test prompt',
    })
  },

  install: (method, current, context) => runInstaller(INSTALL, method, current, context),

  signIn: async () => ({
    ok: false,
    message: 'OpenCode runs on your Plovin account; there is nothing to sign in to.',
  }),

  probe: (current, context) =>
    inTemporaryFolder('opencode-probe', folder => {
      const command = `opencode run --format json "${TURN_PROMPT}"`
      return testTurn('opencode', command, current, context, folder)
    }),

  // Works without awaiting anything, so it can't ask the providers again. It recovers the provider
  // and model in use from the label in the status, and takes only the plan from `laterAreas()`.
  configFor(status) {
    const { primary, fallback } = laterAreas().providerPlan()
    // The label is what `readProvider` has made, as "Ollama · qwen3-coder".
    const label = status.auth.state === 'signed_in' ? (status.auth.label ?? '') : ''
    // "Ollama · qwen3-coder" gives "Ollama" and "qwen3-coder". An empty label doesn't match, so
    // both are undefined: the provider is then the plan's primary one, and no model is shown. The
    // two names must stay the same as in the labels that `readProvider` and `readPlatform` build.
    const [, namedProvider, model] = /^(Plovin Platform|Ollama) · (.+)$/.exec(label) ?? []
    const provider = namedProvider ?? TOOL_NAMES[primary]
    // The counterpart of the provider in use, not of the chosen one: while turns of the Plovin
    // Platform run on Ollama, the row reads "Ollama (fallback: Plovin Platform)".
    const otherProvider = [TOOL_NAMES.plovin_platform, TOOL_NAMES.ollama].find(name => name !== provider)
    return {
      ...programRows(status),
      provider: fallback ? `${provider} (fallback: ${otherProvider})` : provider,
      ...(model && { model }),
    }
  },
}

// ── Provider ─────────────────────────────────────────────────────────────────────────────────────────────────────

/** Says where turns run now: on the provider that the user has chosen, or on the other one while that can't take any. */
async function readProvider(): Promise<ToolAuth> {
  const { primary, fallback } = laterAreas().providerPlan()
  if (primary === 'plovin_platform') {
    const platform = await readPlatform()
    // Ollama is asked only when the platform can't take turns and the plan allows a fallback.
    if (platform.state === 'signed_in' || !fallback) return platform
    const ollama = await laterAreas().ollamaTarget()
    // With both unavailable, the user sees the problem of the provider they chose.
    if (!ollama.ok) return platform
    const why = platform.detail ?? 'unavailable'
    const detail = `The Plovin Platform can’t take turns now (${why}), so they run on Ollama until it can.`
    return signedIn(`Ollama · ${ollama.data.model}`, detail)
  }

  const ollama = await laterAreas().ollamaTarget()
  if (ollama.ok) {
    const { local, url, model } = ollama.data
    const place = local ? ', on this computer, without Plovin credits' : ` at ${url}`
    const next = fallback ? ' When Ollama can’t take a turn, the Plovin Platform does.' : ''
    return signedIn(`Ollama · ${model}`, `Runs on Ollama${place}.${next} Change it in the Ollama connector.`)
  }
  const { message } = ollama.error
  // Without a fallback the platform isn't read at all. The state is "unknown" rather than
  // "signed_out", as no account is missing.
  if (!fallback) return { state: 'unknown', label: null, detail: message }
  const platform = await readPlatform()
  // When neither can take turns, both reasons are joined, Ollama's first.
  const detail =
    platform.state === 'signed_in'
      ? `Ollama can’t take turns now (${message}), so they run on the Plovin Platform until it can.`
      : `${message} ${platform.detail ?? ''}`.trim()
  // State and label come from the platform, so `configFor` finds the platform's model in the
  // label. Only the detail is replaced, to tell why turns don't run on Ollama.
  return { ...platform, detail }
}

async function readPlatform(): Promise<ToolAuth> {
  const key = await gatewayKey()
  if (!key.ok) {
    // Only a missing key counts as signed out. Any other failure to get the key leaves open
    // whether there is one.
    const state = key.error.code === 'no_gateway_key' ? 'signed_out' : 'unknown'
    return { state, label: null, detail: key.error.message }
  }
  const model = await effectiveModel()
  if (!model.ok) return { state: 'unknown', label: null, detail: model.error.message }
  return signedIn(
    `Plovin Platform · ${model.data.model}`,
    model.data.chosen
      ? 'The default model chosen in the Plovin Platform connector.'
      : 'Picked automatically: the best tool-calling model in the Plovin Platform catalog. Choose another in the Plovin Platform connector.',
  )
}

const signedIn = (label: string, detail: string): ToolAuth => ({ state: 'signed_in', label, detail })
