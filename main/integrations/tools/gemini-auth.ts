// Finds out how Gemini CLI is signed in. Like the program itself, it looks into the settings first, then into the environment, and
// then for the files of an earlier sign-in.

import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { objectIn } from '../../../common/json'
import { type Env, type Family, OS } from '../../core/platform'
import type { ToolAuth } from '../tool-adapter'

const GEMINI_AUTH_LABEL = {
  'oauth-personal': 'Google account',
  'gemini-api-key': 'Gemini API key',
  'vertex-ai': 'Google Vertex AI',
  'cloud-shell': 'Google Cloud Shell',
  'compute-default-credentials': 'Google Cloud credentials',
  gateway: 'Custom Gemini gateway',
} as const

type GeminiAuthType = keyof typeof GEMINI_AUTH_LABEL

interface GeminiAuth {
  type: GeminiAuthType | null
  source: 'settings' | 'env' | 'cached' | null
  /** Whether the files of an earlier sign-in with Google are there. */
  hasGoogleSignIn: boolean
}

const SYSTEM_SETTINGS: Record<Family, string> = {
  mac: '/Library/Application Support/GeminiCli/settings.json',
  windows: 'C:\\ProgramData\\gemini-cli\\settings.json',
  linux: '/etc/gemini-cli/settings.json',
}

export const geminiFolder = (env: Env): string => join(env.GEMINI_CLI_HOME || homedir(), '.gemini')

/** The settings file of the computer's administrator, which counts more than the user's. */
const geminiSystemSettings = (env: Env): string =>
  env.GEMINI_CLI_SYSTEM_SETTINGS_PATH || SYSTEM_SETTINGS[OS.family]

export async function readGeminiAuth(env: Env): Promise<GeminiAuth> {
  const folder = geminiFolder(env)
  const google = await hasGoogleSignIn(folder)
  const settings = [geminiSystemSettings(env), join(folder, 'settings.json')]
  for (const file of settings) {
    const type = selectedType(await readFile(file, 'utf8').catch(() => ''))
    if (type) return { type, source: 'settings', hasGoogleSignIn: google }
  }
  const type = typeInEnv(env)
  if (type) return { type, source: 'env', hasGoogleSignIn: google }
  return google
    ? { type: 'oauth-personal', source: 'cached', hasGoogleSignIn: google }
    : { type: null, source: null, hasGoogleSignIn: google }
}

/** Searches the text rather than parsing it: the file may have comments, and newer versions keep the key at another place. */
function selectedType(settings: string): GeminiAuthType | null {
  for (const key of ['selectedType', 'selectedAuthType']) {
    const type = new RegExp(`"${key}"\\s*:\\s*"([^"]*)"`).exec(settings)?.[1] ?? ''
    if (Object.hasOwn(GEMINI_AUTH_LABEL, type)) return type as GeminiAuthType
  }
  return null
}

function typeInEnv(env: Env): GeminiAuthType | null {
  if (env.GOOGLE_GENAI_USE_GCA === 'true') return 'oauth-personal'
  if (env.GOOGLE_GENAI_USE_VERTEXAI === 'true') return 'vertex-ai'
  if (env.GOOGLE_GEMINI_BASE_URL) return 'gateway'
  if (env.GEMINI_API_KEY) return 'gemini-api-key'
  if (env.CLOUD_SHELL === 'true' || env.GEMINI_CLI_USE_COMPUTE_ADC === 'true') {
    return 'compute-default-credentials'
  }
  return null
}

async function hasGoogleSignIn(folder: string): Promise<boolean> {
  const accounts = await readFile(join(folder, 'google_accounts.json'), 'utf8').catch(() => '')
  const { active } = (objectIn(accounts) ?? {}) as { active?: unknown }
  return (typeof active === 'string' && active !== '') || existsSync(join(folder, 'oauth_creds.json'))
}

export function geminiAuthStatus({ type, source, hasGoogleSignIn: google }: GeminiAuth): ToolAuth {
  if (!type) return { state: 'signed_out', label: null, detail: 'Not signed in' }
  if (type === 'oauth-personal' && !google) {
    const detail = 'Gemini CLI is set to sign in with Google, but it isn’t signed in yet.'
    return { state: 'signed_out', label: null, detail }
  }
  const label = GEMINI_AUTH_LABEL[type]
  const origin = source === 'env' ? ' (from your shell environment)' : ''
  return { state: 'signed_in', label, detail: `Signed in with ${label}${origin}` }
}
