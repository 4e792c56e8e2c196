// The integrations that a stage offers to one turn of its agent.

import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fieldsOf, objectIn, textOf } from '../../../common/json'
import { isConnected } from '../../../common/who-can'
import type { Env } from '../../core/platform'
import { readInside } from '../../git'
import type { Project, Stage } from '../../session/records'
import { workspaceStatuses } from '../tools-here'
import type { AgentTurnOptions } from '../turn'
import { figma } from './figma'
import { obsidian } from './obsidian'
import type { IntegrationOffer, OfferContext, Offered, TurnPurpose } from './offer'
import { penDev } from './pen-dev'
import { playwright } from './playwright'

interface Provider {
  name: string
  /** The kinds of turns that the integration is of use for. */
  purposes: readonly TurnPurpose[]
  offer(context: OfferContext): Offered
}

const PROVIDERS: Readonly<Record<string, Provider>> = {
  pen_dev: { name: 'Pen.dev', purposes: ['plan', 'task', 'fix'], offer: penDev },
  figma: { name: 'Figma', purposes: ['plan', 'task', 'fix'], offer: figma },
  playwright: { name: 'Playwright', purposes: ['task', 'fix'], offer: playwright },
  obsidian: { name: 'Obsidian', purposes: ['spec', 'plan', 'task', 'fix'], offer: obsidian },
}

const DESIGN_TOOLS = ['pen_dev', 'figma']

type TurnParts = Pick<
  AgentTurnOptions,
  'mcpConfig' | 'allowedTools' | 'disallowedTools' | 'appendSystemPrompt' | 'notes'
>

export interface IntegrationKit {
  /** In which tools the agent can read the design. */
  design: { pen: boolean; figma: boolean }
  /** Adds the integrations to the options of a turn. */
  apply<Options extends TurnParts>(options: Options): Options
  /** To call after the turn, however it has ended. */
  dispose(): Promise<void>
}

export const NO_INTEGRATIONS: IntegrationKit = {
  design: { pen: false, figma: false },
  apply: options => options,
  dispose: async () => {},
}

interface IntegrationsRequest {
  project: Pick<Project, 'id' | 'stages'>
  stage: Pick<Stage, 'number' | 'tools'>
  /** The checkout's folder. */
  cwd: string
  env: Env
  purpose: TurnPurpose
}

export async function stageIntegrations(request: IntegrationsRequest): Promise<IntegrationKit> {
  const { project, cwd, env, purpose } = request
  const { scratch, defer, dispose } = turnResources()
  const wantedToolIds = wantedTools(request, await importedFrom(cwd))
  const statuses = wantedToolIds.length ? await workspaceStatuses() : null
  const offers: IntegrationOffer[] = []
  const skipped: string[] = []

  for (const toolId of wantedToolIds) {
    const { name, offer } = PROVIDERS[toolId]!
    const skip = (reason: string) => skipped.push(`${name} left out: ${reason}.`)
    if (statuses && !isConnected(statuses.get(toolId) ?? 'disconnected')) {
      skip('not connected in Integrations')
      continue
    }
    try {
      const offered = await offer({ project, cwd, env, purpose, scratch, defer })
      if (offered.ok) offers.push(offered.data)
      else skip(offered.error.message)
    } catch (error) {
      skip((error as Error).message)
    }
  }

  const isOn = (toolId: string) => offers.some(each => each.toolId === toolId)
  return {
    design: { pen: isOn('pen_dev'), figma: isOn('figma') },
    apply: options => withOffers(options, offers, [...notesOf(offers), ...skipped]),
    dispose,
  }
}

function wantedTools(
  { project, stage, purpose }: IntegrationsRequest,
  importedFromTool: 'pen_dev' | 'figma' | null,
): string[] {
  // The design that an earlier stage has made is read in the tool that made it, whichever tools this stage names itself.
  const designToolsBefore = project.stages
    .filter(({ number }) => number < stage.number)
    .flatMap(({ tools }) => tools.filter(tool => DESIGN_TOOLS.includes(tool)))
  const tools = [...stage.tools, ...designToolsBefore, ...(importedFromTool ? [importedFromTool] : [])]
  return [...new Set(tools)].filter(
    tool => Object.hasOwn(PROVIDERS, tool) && PROVIDERS[tool]!.purposes.includes(purpose),
  )
}

/** The design tool that the project's design was imported from. Null when it was made here. */
export async function importedFrom(cwd: string): Promise<'pen_dev' | 'figma' | null> {
  const source = await readInside(cwd, '.vask/design/source.json').catch(() => null)
  const tool = textOf(objectIn(source?.trim() ?? '')?.toolId)
  return tool === 'pen_dev' || tool === 'figma' ? tool : null
}

const notesOf = (offers: readonly IntegrationOffer[]): string[] =>
  offers.length ? [`Integrations for this turn: ${offers.map(({ name }) => name).join(', ')}.`] : []

/** Adds the offered MCP servers to those that the options have already. */
function withOffers<Options extends TurnParts>(
  options: Options,
  offers: readonly IntegrationOffer[],
  notes: readonly string[],
): Options {
  const withNotes = notes.length ? { ...options, notes: [...(options.notes ?? []), ...notes] } : options
  if (!offers.length) return withNotes
  const offeredServers = Object.fromEntries(offers.map(({ toolId, server }) => [toolId, server]))
  const configuredServers = objectIn(options.mcpConfig?.trim() ?? '')?.mcpServers
  const instructions = [
    'Integrations Plovin connected for this stage, as MCP servers:',
    ...offers.map(offer => offer.instructions),
  ]
  return {
    ...withNotes,
    mcpConfig: JSON.stringify({ mcpServers: { ...fieldsOf(configuredServers), ...offeredServers } }),
    allowedTools: [...(options.allowedTools ?? []), ...offers.flatMap(({ allowed }) => allowed)],
    disallowedTools: [...(options.disallowedTools ?? []), ...offers.flatMap(({ blocked }) => blocked)],
    appendSystemPrompt: [options.appendSystemPrompt, instructions.join('\n\n')].filter(Boolean).join('\n\n'),
  }
}

/** Keeps what the integrations of one turn have started or written, and cleans it up afterwards. */
function turnResources() {
  const cleanUps: (() => unknown)[] = []
  let folder: Promise<string> | null = null
  return {
    scratch() {
      folder ??= mkdtemp(join(tmpdir(), 'plovin-agent-'))
      return folder
    },
    defer: (cleanUp: () => unknown) => void cleanUps.push(cleanUp),
    async dispose() {
      await Promise.allSettled(cleanUps.splice(0).map(async cleanUp => cleanUp()))
      const createdFolder = await folder?.catch(() => null)
      folder = null
      if (createdFolder) await rm(createdFolder, { recursive: true, force: true }).catch(() => {})
    },
  }
}
