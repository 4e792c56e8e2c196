// Ollama: open models on this machine or on a server of the user's, for OpenCode to run on.

import type { ConnectorStatus, OllamaAccess, OllamaModel } from '../../../common/connections'
import { OLLAMA } from '../../core/apps'
import { isLoopback } from '../../core/config'
import { OS } from '../../core/platform'
import { timed } from '../../core/time-limit'
import { blankStatus, type Connector, findApp, inspectApp, type LocalApp, openApp } from '../../integrations'
import { configuring, messageOf, testOf } from '../common/status'
import { saveSetup } from './save'
import { askVersion, loadedContext } from './server'
import { addressInUse, forgetSettings, keyFor, readSettings, TOOL_ID } from './settings'
import { effectiveModel, forgetModels, readModels } from './turns'

const APP: LocalApp = { appName: 'Ollama', app: OLLAMA, downloadUrl: 'https://ollama.com/download' }

export const ollamaConnector: Connector = {
  status: () => timed(statusOf),
  async test() {
    const status = await timed(statusOf)
    const { saved, version, effective, reachable, local } = status.ollama!
    const passed = [`Ollama ${version ?? ''}`.trim(), effective, roleOf(status.ollama!)].join(' · ')
    // A server may answer at the usual address before the user has saved anything.
    const testedStatus = saved
      ? status
      : { ...status, authorized: false, error: 'Save the Ollama setup first.' }
    const outcome = testOf(testedStatus, passed, `Ollama can’t be used from ${OS.thisDevice}.`)
    // Everybody has a setup of their own. Only a server that people share can be away for all of them.
    return { ...outcome, onlyHere: !saved || local || reachable }
  },
  configFor({ ollama }) {
    if (!ollama) return {}
    const { url, version, effective, chosen } = ollama
    return {
      url,
      ...(version && { version }),
      ...(effective && { model: effective === chosen ? effective : `${effective} (automatic)` }),
      role: roleOf(ollama),
    }
  },
  configure: configuring(async (input, signal) => {
    await saveSetup(input, signal)
    return statusOf()
  }),

  forget() {
    forgetModels()
    forgetSettings()
  },
  async openApp() {
    if (OS.family === 'linux') {
      return { ok: false, message: 'Start Ollama with “ollama serve” (or “systemctl start ollama”).' }
    }
    if (await findApp(APP)) return openApp(APP)
    const message = `Ollama isn’t installed on ${OS.thisDevice}. Download it from ${APP.downloadUrl}.`
    return { ok: false, message }
  },
}

async function statusOf(): Promise<ConnectorStatus> {
  const url = addressInUse()
  const [access, app] = await Promise.all([readAccess(url), isLoopback(url) ? inspectApp(APP) : null])
  const { reachable, version, effective, error } = access
  return blankStatus({
    toolId: TOOL_ID,
    kind: 'provider',
    transport: 'http',
    serverUrl: url,
    authorized: reachable && effective !== null,
    app,
    server: reachable ? { name: 'Ollama', version: version ?? 'unknown' } : null,
    error,
    ollama: access,
  })
}

async function readAccess(url: string): Promise<OllamaAccess> {
  const settings = readSettings()
  const key = await keyFor(url)
  const access: OllamaAccess = {
    url,
    saved: settings !== null,
    local: isLoopback(url),
    key: key !== null,
    reachable: false,
    version: null,
    error: null,
    models: [],
    chosen: settings?.model ?? null,
    effective: null,
    loadedContext: null,
    primary: settings?.primary ?? 'plovin_platform',
    fallback: settings?.fallback ?? false,
  }
  try {
    const version = await askVersion({ url, key })
    const models = await readModels({ url, key })
    const effective = effectiveModel(models, access.chosen)?.name ?? null
    return {
      ...access,
      reachable: true,
      version,
      models,
      effective,
      loadedContext: effective ? await loadedContext({ url, key }, effective).catch(() => null) : null,
      error: effective ? null : whatIsMissing(models),
    }
  } catch (error) {
    return { ...access, error: messageOf(error) }
  }
}

/** Why none of the models can be used. */
const whatIsMissing = (models: readonly OllamaModel[]) =>
  models.length
    ? 'None of the models on this server calls tools, which coding agents need. Pull one that does, such as qwen3-coder or gpt-oss.'
    : 'The server has no models yet. Pull one that calls tools, such as qwen3-coder or gpt-oss.'

/** What OpenCode uses Ollama for. */
function roleOf({ primary, fallback }: Pick<OllamaAccess, 'primary' | 'fallback'>): string {
  if (primary === 'ollama') {
    return fallback ? 'OpenCode’s provider, Plovin Platform as fallback' : 'OpenCode’s provider'
  }
  return fallback
    ? 'OpenCode’s fallback when the Plovin Platform fails'
    : 'Standby (OpenCode runs on the Plovin Platform)'
}
