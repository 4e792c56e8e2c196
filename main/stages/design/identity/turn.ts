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
import { type Again, orOnceMore, promptsOf, unreadable } from '../../common/once-more'
import type { Authored } from '../../common/record'
import type { StageStore } from '../../common/store-types'
import { type Answer, converse, type Runner } from '../../common/turn'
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
import { canDraw } from './drawing'
import { ENGINE_PRODUCT, type EngineChoice } from './engines'
import { documentName, generatePrompt, identityProtocol, type PromptInputs } from './prompts'

export interface Proposed {
  proposal: IdentityProposal
  /** Who it ended on: after a usage limit another one goes on. */
  choice: EngineChoice
}

/** Throws when it ends without a proposal. The files of the earlier one are back then, unless there is something to go on from. */
export async function proposeIdentity<K extends StageKind, R extends Authored>(
  store: StageStore<K, R>,
  record: R,
  drive: Drive,
  tree: Tree,
  choice: EngineChoice,
  inputs: Omit<PromptInputs, 'engine'>,
): Promise<Proposed> {
  const isDrawn = inputs.task !== 'complete'
  const scope = isDrawn ? (inputs.scope ?? null) : 'A'
  const marks = isDrawn ? (scope ? [scope] : DIRECTION_IDS).map(markFile) : []
  // A picture that is there already isn't drawn over, and nothing of an earlier turn may pass for this one's.
  const earlier = await filesBefore(tree.path, [IDENTITY_FILE, ...marks])
  await earlier.clear()
  /** What there is of the turn, however it has ended: it is paid for. */
  const made = async () => {
    const text = await readInside(tree.path, IDENTITY_FILE).catch(() => null)
    const proposal = text === null ? null : parseIdentity(text, scope, { needMark: isDrawn })
    if (!proposal || choice.agent || !isDrawn) return proposal && { proposal, isWhole: true }
    const drawn = await Promise.all(marks.map(path => isThere(tree, path)))
    // Without a single mark ChatGPT has hardly begun.
    return drawn.some(Boolean) ? { proposal, isWhole: drawn.every(Boolean) } : null
  }
  try {
    await writeInside(tree.path, `${IDENTITY_DIR}/brief.md`, renderBrief(inputs.brief))
    const protocol = identityProtocol(documentName(inputs))
    const ask = {
      purpose: 'identity',
      integrations: null,
      tools: FILE_TOOLS,
      writes: [IDENTITY_DIR],
      activity: ({ name }: { name: string }) => `${name} is reading the brief…`,
      prompt: generatePrompt({ ...inputs, engine: choice.engine }),
    }
    /** What ChatGPT had begun would pass for the work of who takes over. */
    const mayGoOn = async () => {
      if (await made()) return false
      const isSure = !isDrawn || (await canDraw()).ok
      if (isSure) await earlier.clear()
      return isSure
    }
    const propose = (again: Again | null) =>
      converse(
        store,
        record,
        drive,
        tree,
        () =>
          choice.agent
            ? { ...ask, ...promptsOf(ask.prompt, again), appendSystemPrompt: protocol }
            : // An agent that takes over doesn't draw.
              { ...ask, anew: `${protocol}\n\n${generatePrompt({ ...inputs, engine: 'opencode' })}` },
        {
          runner: choice.agent ? { agent: choice.agent } : chatGpt(mayGoOn),
          writing: 'is designing',
          conversation: again?.conversation,
        },
      )
    const read = async ({ via, reason }: Answer): Promise<Proposed> => {
      const endedOn: EngineChoice = via
        ? { ...choice, engine: via === 'opencode' ? 'opencode' : choice.engine, note: reason }
        : choice
      const text = await readInside(tree.path, IDENTITY_FILE)
      if (text === null) {
        throw new Error(`${ENGINE_PRODUCT[endedOn.engine]} finished without writing ${IDENTITY_FILE}.`)
      }
      const proposal = parseIdentity(text, scope, { needMark: isDrawn })
      if (proposal) return { proposal, choice: endedOn }
      const what = !isDrawn ? 'the completed brand' : scope ? `direction ${scope}` : 'three directions'
      throw unreadable(IDENTITY_FILE, text, what)
    }
    // ChatGPT would draw the marks once more.
    return await (choice.agent ? orOnceMore(propose, read) : read(await propose(null)))
  } catch (error) {
    const left = await made()
    // Marks that are missing are drawn alone.
    const goesOn = left && !drive.signal.aborted && (left.isWhole || (await canDraw()).ok)
    if (goesOn) return { proposal: left.proposal, choice }
    if (!left) await earlier.putBack().catch(() => {})
    throw error
  }
}

const isThere = async (tree: Tree, path: string) => Boolean((await readBytesInside(tree.path, path))?.length)

/** The coding agents look after their usage limits themselves, and ChatGPT isn't one of them. */
const chatGpt = (mayGoOn: () => Promise<boolean>): Runner => {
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
      if (!(await mayGoOn())) return { ...result, ...agent }
      const taken = await continueOnHarness('chatgpt', {
        ...options,
        onTakeOver(choice) {
          if (choice.via === 'opencode') options.onTakeOver?.(choice)
        },
      })
      return { ...taken, durationMs: result.durationMs + taken.durationMs }
    },
  }
}
