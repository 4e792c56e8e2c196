// The turn in which an agent proposes the visual identity. ChatGPT draws its marks as well.

import {
  type AgentTurnOptions,
  type AgentTurnResult,
  continueOnHarness,
  FILE_TOOLS,
  rememberHarnessLimit,
  runCodexTurn,
} from '../../../agents'
import { readBytesInside, readInside, type Tree, writeInside } from '../../../git'
import { recordTurn } from '../../../pipeline'
import type { StageKind } from '../../../session/records'
import type { Drive } from '../../common/drive'
import { askAndRead, promptsOf, type SecondAttempt, unreadable } from '../../common/once-more'
import type { Authored } from '../../common/record'
import type { StageStore } from '../../common/store-types'
import { type Answer, type Ask, converse, type Runner } from '../../common/turn'
import { filesBefore } from '../files-before'
import { renderBrief } from './brief'
import {
  DIRECTION_IDS,
  IDENTITY_DIR,
  IDENTITY_FILE,
  type IdentityProposal,
  markFile,
  parseIdentity,
} from './document'
import { checkImageModels } from './drawing'
import { ENGINE_PRODUCT, type EngineChoice } from './engines'
import { documentName, generatePrompt, identityProtocol, type PromptInputs } from './prompts'
import type { DirectionId } from './records'

export interface Proposed {
  proposal: IdentityProposal
  /** Who has written it: after a usage limit, another agent than the one that was chosen. */
  choice: EngineChoice
}

/** What the turn has to hand in. */
interface Task {
  /** The user has no logo yet, so each direction needs a mark. */
  needsMarks: boolean
  /** The one direction that is asked for. Null: all three. */
  scope: DirectionId | null
  /** Paths of the pictures that ChatGPT draws in its turn. */
  markFiles: string[]
}

function taskOf({ task, scope = null }: Omit<PromptInputs, 'engine'>): Task {
  // The user's own logo, for which the brand is completed, counts as direction A.
  if (task === 'complete') return { needsMarks: false, scope: 'A', markFiles: [] }
  return { needsMarks: true, scope, markFiles: (scope ? [scope] : DIRECTION_IDS).map(markFile) }
}

/**
 * Throws when the turn ends without a proposal. What an earlier turn has written is put back then. A proposal that lacks some marks is
 * good enough, as long as they can be drawn one by one.
 */
export async function proposeIdentity<K extends StageKind, R extends Authored>(
  store: StageStore<K, R>,
  record: R,
  drive: Drive,
  tree: Tree,
  choice: EngineChoice,
  inputs: Omit<PromptInputs, 'engine'>,
): Promise<Proposed> {
  const task = taskOf(inputs)
  // Without the old files, ChatGPT doesn't draw over a picture, and nothing of an earlier turn passes for this one's work.
  const earlierFiles = await filesBefore(tree.path, [IDENTITY_FILE, ...task.markFiles])
  await earlierFiles.clear()

  /** Asked at ChatGPT's usage limit. What it had begun is taken away: it would pass for the next agent's work. */
  const mayOthersTakeOver = async () => {
    if (await findWork(tree, task, choice)) return false
    const canGetMarks = !task.needsMarks || (await checkImageModels()).ok
    if (canGetMarks) await earlierFiles.clear()
    return canGetMarks
  }

  const propose = (again: SecondAttempt | null) =>
    converse(store, record, drive, tree, () => askOf(inputs, choice, again), {
      runner: choice.agent ? { agent: choice.agent } : chatGpt(mayOthersTakeOver),
      writing: 'is designing',
      conversation: again?.conversation,
    })
  const read = (answer: Answer) => readProposal(tree, task, choice, answer)

  try {
    await writeInside(tree.path, `${IDENTITY_DIR}/brief.md`, renderBrief(inputs.brief))
    // ChatGPT isn't asked once more for a file that nobody can read: it would draw all marks again.
    return await (choice.agent ? askAndRead(propose, read) : read(await propose(null)))
  } catch (error) {
    const work = await findWork(tree, task, choice)
    const isEnough = work && !drive.signal.aborted && (work.isWhole || (await checkImageModels()).ok)
    if (isEnough) return { proposal: work.proposal, choice }
    if (!work) await earlierFiles.putBack().catch(() => {})
    throw error
  }
}

function askOf(
  inputs: Omit<PromptInputs, 'engine'>,
  { agent, engine }: EngineChoice,
  again: SecondAttempt | null,
): Ask {
  const protocol = identityProtocol(documentName(inputs))
  const prompt = generatePrompt({ ...inputs, engine })
  const ask: Ask = {
    purpose: 'identity',
    integrations: null,
    tools: FILE_TOOLS,
    writes: [IDENTITY_DIR],
    activity: ({ name }) => `${name} is reading the brief…`,
    prompt,
  }
  if (agent) return { ...ask, ...promptsOf(prompt, again), appendSystemPrompt: protocol }
  // An agent that takes over from ChatGPT gets a prompt of its own: it doesn't draw.
  return { ...ask, anew: `${protocol}\n\n${generatePrompt({ ...inputs, engine: 'opencode' })}` }
}

const parse = (text: string, { scope, needsMarks }: Task): IdentityProposal | null =>
  parseIdentity(text, scope, { needMark: needsMarks })

/** Throws a sentence for the agent and the user when there is no proposal, or none that can be read. */
async function readProposal(
  tree: Tree,
  task: Task,
  choice: EngineChoice,
  { via, reason }: Answer,
): Promise<Proposed> {
  // With `via`, a usage limit has ended the turn, and it went on with OpenCode, or with the same agent on the platform's credits.
  const finalChoice: EngineChoice = via
    ? { ...choice, engine: via === 'opencode' ? 'opencode' : choice.engine, note: reason }
    : choice
  const text = await readInside(tree.path, IDENTITY_FILE)
  if (text === null) {
    throw new Error(`${ENGINE_PRODUCT[finalChoice.engine]} finished without writing ${IDENTITY_FILE}.`)
  }
  const proposal = parse(text, task)
  if (!proposal) throw unreadable(IDENTITY_FILE, text, expectedContent(task))
  return { proposal, choice: finalChoice }
}

function expectedContent({ needsMarks, scope }: Task): string {
  if (!needsMarks) return 'the completed brand'
  return scope ? `direction ${scope}` : 'three directions'
}

/** What the turn has made, however it has ended: it is paid for. `isWhole`: no mark is missing. */
async function findWork(
  tree: Tree,
  task: Task,
  { agent }: EngineChoice,
): Promise<{ proposal: IdentityProposal; isWhole: boolean } | null> {
  const text = await readInside(tree.path, IDENTITY_FILE).catch(() => null)
  const proposal = text === null ? null : parse(text, task)
  if (!proposal) return null
  const isChatGpt = agent === null
  if (!isChatGpt || !task.needsMarks) return { proposal, isWhole: true }

  const drawn = await Promise.all(task.markFiles.map(path => hasContent(tree, path)))
  // Without a single mark, ChatGPT had hardly begun.
  return drawn.some(Boolean) ? { proposal, isWhole: drawn.every(Boolean) } : null
}

const hasContent = async (tree: Tree, path: string) =>
  Boolean((await readBytesInside(tree.path, path))?.length)

/**
 * Runs the turn with ChatGPT, and goes on with a coding agent at its usage limit. Coding agents look after their limits themselves, but
 * ChatGPT isn't one of them.
 */
const chatGpt = (mayOthersTakeOver: () => Promise<boolean>): Runner => {
  // ChatGPT is no engine that a turn can name, so its turns are reported as OpenCode's. People see the name below.
  const agent = { engine: 'opencode', reason: null } as const
  return {
    agent,
    name: 'ChatGPT',
    async turn(options: AgentTurnOptions): Promise<AgentTurnResult> {
      const startedAt = Date.now()
      const result = await runCodexTurn(options)
      if (options.record) recordTurn(options.record, { engine: 'codex', result, startedAt })
      if (options.signal?.aborted || result.code !== 'quota') return { ...result, ...agent }
      rememberHarnessLimit('chatgpt', result.error)
      if (!(await mayOthersTakeOver())) return { ...result, ...agent }

      const continued = await continueOnHarness('chatgpt', {
        ...options,
        onTakeOver(choice) {
          // Where ChatGPT itself goes on with another model, its name stays on the screen.
          if (choice.via === 'opencode') options.onTakeOver?.(choice)
        },
      })
      return { ...continued, durationMs: result.durationMs + continued.durationMs }
    },
  }
}
