// Tells which tools can be used on this computer: whether they are connected, installed, signed in and below their usage limits.
// This is asked often, so it starts no program, except for one that was signed out before.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { type IntegrationStatus, TOOLS } from '../../common/tools'
import type { AgentEngine, ToolHere, ToolsHere } from '../../common/who-can'
import { providerPlan, turnTarget } from '../connectors/ollama/turns'
import type { Env } from '../core/platform'
import { which } from '../core/process'
import type { Result } from '../core/result'
import { adapterFor, figma, findApp, opencodeFolder, penDev } from '../integrations'
import type { IntegrationRecord } from '../integrations/records'
import { call, fetchCatalog, IMAGE_MODELS, models } from '../session'
import { untilMs } from './limits/memory'
import { isSignedOut, noteAccount } from './limits/signed-out'
import type { LimitedProduct } from './products'
import { vaskCommandFile } from './program/vask-commands'

const PROGRAMS = { claude_code: 'claude', opencode: 'opencode', gemini: 'gemini', chatgpt: 'codex' } as const

/** The gateway takes long to answer when it is down. Nobody waits longer than this for the list of its models. */
const MODELS_WAIT_MS = 1500

/** The facts by which an agent is chosen: connections, installed programs, sign-ins and usage limits. */
export async function agentsHere(env: Env): Promise<ToolsHere> {
  const [statuses, ...programs] = await Promise.all([
    workspaceStatuses(),
    ...Object.entries(PROGRAMS).map(
      async ([toolId, name]) => [toolId, (await which(name, env)) !== null] as const,
    ),
  ])
  const installed = new Map<string, boolean>(programs)
  return new Map(Object.keys(TOOLS).map(toolId => [toolId, toolHere(toolId)]))

  function toolHere(toolId: string): ToolHere {
    const until = untilMs(toolId as LimitedProduct)
    return {
      status: statuses && (statuses.get(toolId) ?? 'disconnected'),
      ...(installed.has(toolId) && { installed: installed.get(toolId) }),
      ...(isSignedOut(toolId) && { signedOut: true }),
      ...(until !== null && { limitedUntil: new Date(until).toISOString() }),
    }
  }
}

/** How the workspace's integrations are connected, by tool. Null when the service doesn't answer. Turns begin all the same then. */
export async function workspaceStatuses(): Promise<ReadonlyMap<string, IntegrationStatus> | null> {
  const answer = (await call('GET', '/integrations')) as Result<IntegrationRecord[]>
  if (!answer.ok || !Array.isArray(answer.data)) return null
  return new Map(answer.data.map(({ toolId, status }) => [toolId, status]))
}

/** More than `agentsHere`: also what tells whether a whole stage can be done here, as design tools and models for pictures. */
export async function toolsHere(env: Env): Promise<ToolsHere> {
  await ifSoon(askForNewSignIns(env))
  const platform = platformModels()
  const [agents, worksIn, penDevPath, figmaPath, gateway, openCode] = await Promise.all([
    agentsHere(env),
    agentsWithVask(env),
    findApp(penDev),
    findApp(figma),
    ifSoon(platform),
    ifSoon(openCodeChats(platform)),
  ])
  const tools = new Map(agents)
  const addFacts = (toolId: string, more: Partial<ToolHere>) =>
    tools.set(toolId, { ...tools.get(toolId)!, ...more })
  addFacts('vask', { worksIn })
  addFacts('pen_dev', { installed: penDevPath !== null })
  addFacts('figma', { installed: figmaPath !== null })
  if (gateway) addFacts('plovin_platform', { models: gateway })
  if (openCode !== undefined) addFacts('opencode', { models: { chat: openCode } })
  return tools
}

/** Agents that have said that they are signed out are asked again: somebody may have signed in to them in a terminal. */
const askForNewSignIns = (env: Env) =>
  Promise.all(
    Object.keys(PROGRAMS)
      .filter(isSignedOut)
      .map(async toolId => {
        const status = await adapterFor(toolId)?.detect(env)
        if (status?.auth.state === 'signed_in') noteAccount(toolId, { isSignedIn: true })
      }),
  )

/** The answer, or undefined when it takes too long. */
const ifSoon = <T>(answer: Promise<T>): Promise<T | undefined> =>
  Promise.race([answer, wait(MODELS_WAIT_MS, undefined, { ref: false })])

/** The VASK commands that a conversation about a premise begins with. */
const PREMISE_COMMANDS = ['start', 'spec']

/** The agents that have the VASK commands. OpenCode is given them by the `vask` program when a stage begins. */
async function agentsWithVask(env: Env): Promise<AgentEngine[]> {
  const [program, ...files] = await Promise.all([
    which('vask', env),
    ...PREMISE_COMMANDS.map(vaskCommandFile),
  ])
  const isInOpenCode = (name: string) => existsSync(join(opencodeFolder(env), 'commands', `vask-${name}.md`))
  return [
    ...(files.every(Boolean) ? (['claude_code', 'gemini'] as const) : []),
    ...(program || PREMISE_COMMANDS.every(isInOpenCode) ? (['opencode'] as const) : []),
  ]
}

/** Undefined when the gateway can't be asked now: it may answer when it is needed. */
async function platformModels(): Promise<ToolHere['models']> {
  const { effective, refusal } = await models()
  if (refusal) return { chat: false, images: false }
  const catalog = await fetchCatalog()
  if (!catalog.ok) return undefined
  return { chat: effective !== null, images: catalog.data.some(({ id }) => IMAGE_MODELS.includes(id)) }
}

/** Whether OpenCode has a model to chat with, on any of its providers. Undefined when nobody can tell now. */
async function openCodeChats(platform: ReturnType<typeof platformModels>): Promise<boolean | undefined> {
  const chats = await Promise.all(
    providerPlan().order.map(async provider =>
      provider === 'ollama' ? (await turnTarget()).ok : (await platform)?.chat,
    ),
  )
  if (chats.includes(true)) return true
  if (chats.includes(undefined)) return undefined
  return false
}
