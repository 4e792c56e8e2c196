// One turn of a stage's agent, in the checkout and with nobody else in it: shown while it goes on, and written into the
// run's log when it is over.

import {
  AGENT_NAME,
  type AgentChoice,
  type AgentTurnOptions,
  type AgentTurnResult,
  chooseAgent,
  endedWith,
  type IntegrationKit,
  NO_INTEGRATIONS,
  runAgentTurn,
  sayAgain,
  stageIntegrations,
  type TurnBlock,
  type TurnEvent,
  type TurnPurpose,
} from '../../agents'
import { Failed, failureOf, newFailure } from '../../core/result'
import { ensureCheckout, findCheckout, hold, type PhaseTarget, type Tree } from '../../git'
import { settleBefore } from '../../pipeline'
import type { RunLogChunk, StageKind } from '../../session/records'
import type { Drive } from './drive'
import { line } from './log'
import { doesMoreThanLook } from './more-than-look'
import { askOnce } from './paid'
import { type Authored, repositoryOf, type StageRecord, targetOf } from './record'
import { type RetryNotice, retryActivity, withRetries } from './retries'
import type { StageStore } from './store-types'
import { QUITTING } from './work'

/** Clones the repository if needed. What earlier stages were approved with is on the base branch then. */
export async function bringCheckout<K extends StageKind, R extends StageRecord>(
  store: StageStore<K, R>,
  record: R,
  { run, env, signal, say }: Drive,
): Promise<void> {
  record.checkout = await findCheckout(record.project.id, repositoryOf(record.project))
  if (!record.checkout) {
    const { repository, branch } = record.project.facts
    say(`Cloning ${repository}…`)
    const ensured = await ensureCheckout(record.project.id, repositoryOf(record.project), env, {
      branch,
      signal,
      onLine: say,
    })
    if (!ensured.ok) {
      record.missingRepository = ensured.missing?.github ?? null
      throw new Failed(newFailure('error', ensured.message, ensured.way))
    }
    record.checkout = ensured.checkout
    store.log(record, run, [
      line.event({ type: 'checkout', path: ensured.checkout.display, how: ensured.how }),
    ])
  }
  const missing = await settleBefore(record.project, record.stage.number)
  if (missing.length) store.log(record, run, missing.map(line.tool))
  signal.throwIfAborted()
}

/** Gives the checkout to the work alone, on the stage's branch or the phase's. */
export async function inCheckout<K extends StageKind, R extends StageRecord, T>(
  store: StageStore<K, R>,
  record: R,
  drive: Drive,
  work: (tree: Tree) => Promise<T>,
  phase?: PhaseTarget['phase'],
): Promise<T> {
  await bringCheckout(store, record, drive)
  const { run, env, signal, say } = drive
  const target = phase ? { ...targetOf(record), phase } : targetOf(record)
  return hold(target, { env, signal, report: say, runId: run.id }, tree => {
    const { left, branch } = tree
    if (left) {
      store.log(record, run, [
        line.tool(
          `${target.checkout.display} was on ${left}, and is on ${branch} now. Switch back before you commit anything of your own.`,
        ),
      ])
    }
    return work(tree)
  })
}

/** A prompt may depend on the integrations that have come along. */
type Prompt = string | ((integrations: IntegrationKit) => string)

/** What the agent is asked, and with what it may work. */
export interface Ask {
  /** For the records of usage. */
  purpose: string
  /** The AI teammate that it is counted for. Without it, the agent itself. */
  teammate?: string
  /** The pipeline service's task that the turn works on. */
  taskId?: string | null
  /** Which of the stage's integrations come along; null: none. */
  integrations: TurnPurpose | null
  prompt: Prompt
  /** In place of the prompt when the conversation is gone, or when another agent takes over. */
  anew?: Prompt
  model?: string
  /** "Read,Write,Bash" */
  tools?: string
  /** JSON with `mcpServers`. */
  mcpConfig?: string
  allowedTools?: readonly string[]
  disallowedTools?: readonly string[]
  appendSystemPrompt?: string
  judges?: boolean
  timeoutMs?: number
  /** Until the agent does something: "Claude is thinking…" without it. */
  activity?: (agent: ChosenAgent) => string
  /**
   * The paths that the agent may change. Whatever else changes meanwhile is kept apart. With [] it may only look: as long as it
   * does no more, the changes are the user's and stay.
   */
  writes?: readonly string[]
  onBlock?(block: TurnBlock): void
  onEvent?(event: TurnEvent): void
  /** Before the folder is looked after, which takes its time: whoever keeps the answer here doesn't lose it to a kill. */
  onAnswer?(answer: AgentTurnResult): void | Promise<void>
  onSay?(say: ((text: string) => boolean) | null): void
  /** What the answer depends on. With it, nobody pays for the answer twice when the application is killed before it was of use. */
  question?: unknown
  /** The last commit when that was first asked. Without it: the one that there is now. */
  head?: string | null
}

/** An agent's session that the turn goes on with. */
export interface Conversation {
  id: string
  /** As people are shown it. */
  model: string | null
}

/** After a usage limit it becomes the one that has taken over. */
export type ChosenAgent = AgentChoice & {
  /** "Claude" */
  name: string
}

/** Who takes the turn, where the stage has chosen by itself. */
export interface Runner {
  agent: AgentChoice
  /** "ChatGPT": in place of the agent's own. */
  name?: string
  turn?(options: AgentTurnOptions): Promise<AgentTurnResult>
}

export type Answer = AgentTurnResult & { stashed: string | null }

/** Chooses the agent, runs one turn, and cleans up. It tries once, and a turn that fails is a result. */
export async function askAgent(
  record: StageRecord,
  { run, env, signal, say }: Drive,
  tree: Tree,
  askOf: (agent: ChosenAgent) => Ask | Promise<Ask>,
  conversation: Conversation | null = null,
  runner?: Runner,
): Promise<Answer> {
  const { project, stage } = record
  const agent =
    runner?.agent ?? (await chooseAgent(conversation?.id ?? null, env, stage.tools, conversation?.model))
  const chosen: ChosenAgent = { ...agent, name: runner?.name ?? AGENT_NAME[agent.engine] }
  const {
    purpose,
    teammate,
    taskId,
    integrations: wanted,
    prompt,
    anew,
    writes,
    activity,
    onEvent,
    onAnswer,
    question,
    head,
    ...ask
  } = await askOf(chosen)
  let onlyLooks = writes?.length === 0
  const kit = wanted
    ? await stageIntegrations({ project, stage, cwd: tree.path, env, purpose: wanted })
    : NO_INTEGRATIONS
  const begin = () => say(activity?.(chosen) ?? `${chosen.name} is thinking…`)
  begin()
  const textOf = (text: Prompt) => (typeof text === 'string' ? text : text(kit))
  try {
    const options = kit.apply({
      ...ask,
      onEvent(event: TurnEvent) {
        if (onlyLooks && doesMoreThanLook(event)) onlyLooks = false
        onEvent?.(event)
      },
      agent,
      cwd: tree.path,
      prompt: textOf(prompt),
      ...(anew && { anew: textOf(anew) }),
      sessionId: conversation?.id ?? null,
      env,
      signal,
      onWait: say,
      onTakeOver(choice: AgentChoice) {
        Object.assign(chosen, choice, { name: AGENT_NAME[choice.engine] })
        begin()
      },
      record: { runId: run.id, purpose, taskId, agent: teammate },
    })
    let answer: AgentTurnResult | null = null
    const begun = () => (runner?.turn ?? runAgentTurn)(options)
    const about = question !== undefined && [purpose, conversation?.id, head ?? (await tree.head()), question]
    const once = {
      tree: writes?.length === 0 ? null : tree,
      onPaidAnswer: (known: AgentTurnResult) => sayAgain(known, options),
    }
    const turn = async () => {
      answer = about ? await askOnce(record, about, begun, once) : await begun()
      await onAnswer?.(answer)
    }
    const left = await tree
      .guard(purpose, turn, writes && (() => (onlyLooks ? null : writes)))
      .catch((error: unknown) => {
        if (!answer) throw error
        return { stashed: null, failure: endedWith(failureOf(error)) }
      })
    return { ...answer!, ...('failure' in left && left.failure), stashed: left.stashed }
  } finally {
    await kit.dispose()
  }
}

interface ConverseOptions {
  conversation?: Conversation | null
  /** What a tool's call is called. Without it, as the agent sums it up. */
  describe?(block: Extract<TurnBlock, { kind: 'tool' }>): string
  /** What is shown while the agent writes: "is writing" */
  writing?: string
  /** What the log keeps of an attempt that is made again. Without it, a failed turn is not repeated. */
  retried?(notice: RetryNotice): RunLogChunk
  runner?: Runner
  /** Of a turn that has gone well, once the log has its words and before the folder is looked after. */
  onAnswer?: Ask['onAnswer']
}

/** The same for a stage that shows what its agent says, and keeps it in the log. Throws when the turn fails. */
export async function converse<K extends StageKind, R extends Authored>(
  store: StageStore<K, R>,
  record: R,
  drive: Drive,
  tree: Tree,
  askOf: (agent: ChosenAgent) => Ask,
  {
    conversation = null,
    describe = ({ summary }) => summary,
    writing = 'is writing',
    runner,
    retried,
    onAnswer,
  }: ConverseOptions = {},
): Promise<Answer> {
  const notes: RunLogChunk[] = []
  let costUsd = 0
  const keep = ({ ok, error, code, durationMs, sessionId, model }: AgentTurnResult) => {
    store.log(record, drive.run, [
      ...record.live,
      ...(sessionId && sessionId !== conversation?.id
        ? [line.event({ type: 'session', sessionId, model })]
        : []),
      line.event({ type: 'turn', ok, costUsd, durationMs, error, code }),
    ])
    record.live = []
    costUsd = 0
  }
  const attempt = () =>
    askAgent(
      record,
      drive,
      tree,
      agent => ({
        ...askOf(agent),
        onBlock(block) {
          if (block.kind === 'text') {
            record.live.push(line.assistant(block.text))
            drive.say(`${agent.name} ${writing}…`)
          } else {
            const summary = describe(block)
            record.live.push(line.tool(summary))
            drive.say(summary)
          }
        },
        async onAnswer(answer) {
          costUsd += answer.costUsd
          if (!answer.ok) return
          keep(answer)
          await onAnswer?.(answer)
        },
      }),
      conversation,
      runner,
    )
  const answer = retried
    ? await withRetries(attempt, {
        signal: drive.signal,
        onRetry(notice) {
          notes.push(retried(notice))
          record.live = [...notes]
          drive.say(retryActivity(notice))
        },
      })
    : await attempt()
  if (drive.signal.reason === QUITTING) throw new Error(QUITTING)
  const { ok, error, code, way, stashed } = answer
  if (stashed) {
    store.log(record, drive.run, [
      line.tool(`What changed beside the agent’s own files is kept in git stash: ${stashed}`),
    ])
  }
  if (ok) return answer
  keep(answer)
  throw new Failed(newFailure(code ?? 'error', error || 'The agent’s turn failed.', way))
}
