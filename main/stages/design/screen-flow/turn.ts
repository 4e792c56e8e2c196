// The turn of stage 04's agent: it draws the screens in Pen.dev, or reads a design that exists, and lists what is there.

import { join } from 'node:path'
import { fieldsOf } from '../../../../common/json'
import { AGENT_NAME, AGENT_PRODUCT, type AgentTurnResult, FILE_TOOLS, type TurnBlock } from '../../../agents'
import { firstLine, shortened } from '../../../core/process'
import type { Tree } from '../../../git'
import { readDocument, stampOf } from '../../common/documents'
import type { Drive } from '../../common/drive'
import { line } from '../../common/log'
import { askAndRead } from '../../common/once-more'
import { type Ask, converse } from '../../common/turn'
import { parseProductFeatures } from '../../definition'
import { type Frame, PEN_FILE, PenError, penFileDigest, penServer } from '../pen-dev'
import { FigmaError, figmaReady } from './figma/read'
import { OWN_PATHS, readFileOf, writeFileOf } from './files'
import { requireFeatures } from './inputs'
import { coverageOf, DESIGN_MD, LOGO_FILE, parseInventory, renderInventory, SCREENS_FILE } from './inventory'
import { drawnLine } from './inventory-events'
import type { PlacedLogo } from './logo/place'
import { modeOf, type Stage04Memory } from './memory'
import { flowProtocol, generatePrompt } from './prompts/draw'
import { FIGMA_NOT_READY, IMPORT_PROTOCOL, importPrompt } from './prompts/import'
import type { DesignSource, DesignTool, ScreenScope, ScreensInventory, ShownScreen } from './records'
import { store } from './store'
import { parseStyleguideTokens } from './tokens'

const TURN_MS = 60 * 60_000
const LONGEST_REASON = 240
const SPEC_FILE = '.vask/specs/SPEC.md'

type Tools = Pick<Ask, 'mcpConfig' | 'allowedTools' | 'disallowedTools'>

interface Turn extends Tools {
  tool: DesignTool
  isImport: boolean
  prompt: string
  protocol: string
  /** The inventory that the agent begins with. Null: it lists everything anew. */
  current: ScreensInventory | null
}

/** What Pen.dev's document has before the agent begins. */
export interface Prepared {
  /** Null: there is no logo, or the agent has to rebuild it from its file. */
  logo: PlacedLogo | null
  /** The screens that are drawn already. Null: this is the first design. */
  listed: ScreensInventory<ShownScreen> | null
  /** Frames that an agent had begun when its turn was cut off. */
  unfinishedFrames: readonly Frame[]
}

/** Has an agent draw what was asked for, and writes its list of screens into the log. Gives the agent's name. */
export async function draw(
  record: Stage04Memory,
  drive: Drive,
  tree: Tree,
  scope: ScreenScope,
  { logo, listed, unfinishedFrames }: Prepared,
): Promise<string> {
  drive.say(`Reading ${record.product?.fileName ?? 'the SPEC'} and styleguide.md…`)
  const [product, styleguide, spec, logoFile] = await Promise.all([
    readDocument(record.product),
    readDocument(record.styleguide),
    readFileOf(tree, SPEC_FILE),
    readFileOf(tree, LOGO_FILE),
  ])
  if (product) record.features = parseProductFeatures(product.content)
  if (styleguide) record.tokens = parseStyleguideTokens(styleguide.content)
  const withCoverage = listed && { ...listed, ...coverageOf(record.features, listed.screens, listed.gaps) }

  return listScreens(record, drive, tree, {
    ...(await penTools()),
    tool: 'pen_dev',
    isImport: false,
    // The committed list: until the agent writes its own, nothing in the folder is unfinished.
    current: listed,
    protocol: flowProtocol(product?.name),
    prompt: generatePrompt({
      project: record.project,
      penPath: join(tree.path, PEN_FILE),
      scope,
      features: record.features,
      product,
      styleguide,
      hasSpec: spec !== null,
      hasLogo: logoFile !== null,
      current: withCoverage,
      unfinishedFrames: unfinishedFrames.map(({ id, name, screen }) => ({ nodeId: id, name, screen })),
      singlePage: modeOf(record) === 'single_page',
      logo,
    }),
  })
}

/** Has an agent list the screens of a design that exists already. Gives the agent's name. */
export async function readDesign(
  record: Stage04Memory,
  drive: Drive,
  tree: Tree,
  source: DesignSource,
): Promise<string> {
  await requireFeatures(record)
  const { project } = record
  return listScreens(record, drive, tree, {
    ...(await (source.toolId === 'figma' ? figmaTools() : penTools())),
    tool: source.toolId,
    isImport: true,
    current: null,
    protocol: IMPORT_PROTOCOL,
    prompt: importPrompt({
      project,
      premise: project.premise || project.description || null,
      source,
      features: record.features,
      penPath: join(tree.path, PEN_FILE),
    }),
  })
}

// ── The design tools ─────────────────────────────────────────────────────────────────────────────────────────────

/** As the agents name the tools of an MCP server: "mcp__figma__get_metadata" */
const toolIds = (server: string, tools: readonly string[]) => tools.map(tool => `mcp__${server}__${tool}`)

async function penTools(): Promise<Tools> {
  const server = await penServer()
  if (!server) throw new PenError('Pen.dev has no MCP server here. Update it, then try again.', 'unreachable')
  return {
    mcpConfig: JSON.stringify({ mcpServers: { pen_dev: server } }),
    allowedTools: toolIds('pen_dev', ['execute', 'read_skill', 'get_style']),
    disallowedTools: toolIds('pen_dev', ['browser', 'get_app_state']),
  }
}

async function figmaTools(): Promise<Tools> {
  const ready = await figmaReady()
  if (!ready.ok) throw new FigmaError(ready.reason)
  return {
    mcpConfig: JSON.stringify({ mcpServers: { figma: { type: 'http', url: ready.url } } }),
    allowedTools: toolIds('figma', ready.read),
    disallowedTools: toolIds('figma', ready.blocked),
  }
}

/** The names of the nodes that a script for Pen.dev makes. */
const NODE_NAMES = /\bname\s*:\s*"([^"]{1,60})"/g
const MOST_NAMES = 3

/** Tells people what a tool call does in the design: "Pen.dev · execute — Header, Hero" */
function describeCall({ name, summary, input = {} }: Extract<TurnBlock, { kind: 'tool' }>): string {
  const [, server, tool = ''] = /^mcp__(figma|pen_dev)__(.+)$/.exec(name) ?? []
  if (!server) return summary
  if (server === 'figma') return `Figma · ${tool.replaceAll('_', ' ')}`
  if (tool === 'read_skill') return `Pen.dev · read_skill ${fieldsOf(input).path || 'SKILL.md'}`
  if (tool !== 'execute') return `Pen.dev · ${tool.replaceAll('_', ' ')}`

  const script = String(fieldsOf(input).input ?? '')
  const names = Array.from(script.matchAll(NODE_NAMES), ([, name]) => name)
  if (!names.length) return 'Pen.dev · execute'
  const ellipsis = names.length > MOST_NAMES ? '…' : ''
  return `Pen.dev · execute — ${names.slice(0, MOST_NAMES).join(', ')}${ellipsis}`
}

// ── The turn ─────────────────────────────────────────────────────────────────────────────────────────────────────

/** Runs the turn. Fails unless the agent has written both its list of screens and DESIGN.md. Gives the agent's name. */
async function listScreens(
  record: Stage04Memory,
  drive: Drive,
  tree: Tree,
  { tool, isImport, prompt, protocol, current, ...tools }: Turn,
): Promise<string> {
  const designBefore = tool === 'pen_dev' ? await penFileDigest(tree.path) : null
  store.log(record, drive.run, [line.event({ type: 'begun', commit: await tree.head() })])
  await writeFileOf(tree, SCREENS_FILE, current && renderInventory(current))
  const listPath = join(tree.path, SCREENS_FILE)
  const stampBefore = await stampOf(listPath)

  const ask: Ask = {
    ...tools,
    purpose: isImport ? 'import' : 'design',
    // The usage is counted for the design tool, and not for the agent that works in it.
    teammate: tool,
    // The design tool comes with `...tools` above. The agent gets none of the other integrations.
    integrations: null,
    prompt,
    appendSystemPrompt: protocol,
    tools: FILE_TOOLS,
    timeoutMs: TURN_MS,
    writes: OWN_PATHS,
    activity: ({ name }) => `${name} is ${isImport ? 'opening the design' : 'reading the brief'}…`,
  }

  const readResult = async ({ engine, text }: AgentTurnResult) => {
    if (tool === 'figma' && text.includes(FIGMA_NOT_READY)) throw new FigmaError(notShownMessage(text))
    const notWritten = (file: string) =>
      new Error(`${AGENT_PRODUCT[engine]} finished without writing ${file}.`)
    const isWritten = (await stampOf(listPath)) !== stampBefore
    const inventoryText = isWritten ? await readFileOf(tree, SCREENS_FILE) : null
    if (inventoryText === null) throw notWritten(SCREENS_FILE)
    const inventory = parseInventory(inventoryText, new Set(record.features.map(({ id }) => id)))
    if (!inventory) throw new Error(`${SCREENS_FILE} doesn’t list any screen Plovin can read.`)
    const description = await readFileOf(tree, DESIGN_MD)
    if (!description?.trim()) throw notWritten(DESIGN_MD)
    store.log(record, drive.run, [drawnLine(inventory, designBefore)])
    return AGENT_NAME[engine]
  }

  const toolName = tool === 'figma' ? 'Figma' : 'Pen.dev'
  const options = {
    describe: describeCall,
    writing: isImport ? `is reading the design in ${toolName}` : `is designing in ${toolName}`,
  }
  return askAndRead(
    (_, onAnswer) => converse(store, record, drive, tree, () => ask, { ...options, onAnswer }),
    readResult,
  )
}

/** `answer`: the mark FIGMA_NOT_READY, and what the agent saw instead of the design. */
function notShownMessage(answer: string): string {
  const explanation = firstLine(answer.replace(new RegExp(`${FIGMA_NOT_READY}[:.\\s]*`, 'g'), ''))
  const reason = shortened(explanation, LONGEST_REASON)
  const end = reason ? `: ${reason}` : '.'
  return `Figma wasn’t showing the design to import${end} Open the file in Figma and select the screens (or paste a link to them), then import again.`
}
