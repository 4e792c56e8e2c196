// One turn of a stage's agent. It works in the project's checkout, with nobody else in it meanwhile. The turn is shown
// while it goes on, and written into the run's log when it is over.

import {
  AGENT_NAME,
  type AgentChoice,
  type AgentTurnOptions,
  type AgentTurnResult,
  chooseAgent,
  endedWith,
  type IntegrationKit,
  NO_INTEGRATIONS,
  replayAnswer,
  runAgentTurn,
  stageIntegrations,
  type TurnBlock,
  type TurnEvent,
  type TurnPurpose,
} from '../../agents'
import { Failed, failureOf, newFailure } from '../../core/result'
import { beginReports, ensureCheckout, findCheckout, hold, type PhaseTarget, type Tree } from '../../git'
import { mergeEarlierStages } from '../../pipeline'
import type { RunLogChunk, StageKind } from '../../session/records'
import { agentsFiles } from './agents-files'
import type { Drive } from './drive'
import { line } from './log'
import { doesMoreThanLook } from './more-than-look'
import { askOnce } from './paid'
import { type Authored, repositoryOf, type StageRecord, targetOf } from './record'
import { type RetryNotice, retryActivity, withRetries } from './retries'
import type { StageStore } from './store-types'
import { QUITTING } from './work'

/** Clones the repository if needed, and merges what earlier stages were approved with into the base branch. */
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
  const missingWork = await mergeEarlierStages(record.project, record.stage.number)
  if (missingWork.length) store.log(record, run, missingWork.map(line.tool))
  signal.throwIfAborted()
}

/** Does work in the checkout, on the stage's branch or on that of a phase. Nobody else gets the checkout meanwhile. */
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
    const { left: branchBefore, branch } = tree
    if (branchBefore) {
      store.log(record, run, [
        line.tool(
          `${target.checkout.display} was on ${branchBefore}, and is on ${branch} now. Switch back before you commit anything of your own.`,
        ),
      ])
    }
    return work(tree)
  })
}

/** A prompt, or a function that writes it once it is known which integrations the agent has. */
type Prompt = string | ((integrations: IntegrationKit) => string)

/** What the agent is asked, and what it may work with. */
export interface Ask {
  /** What the turn is for, as the records of usage name it: "features" */
  purpose: string
  /** The AI teammate whose usage this is. Without it, the turn counts for the agent itself. */
  teammate?: string
  /** The pipeline service's task that the turn works on. */
  taskId?: string | null
  /** The kind of work, which decides on the integrations that the agent gets. Null: it gets none. */
  integrations: TurnPurpose | null
  prompt: Prompt
  /** Takes the place of the prompt when the conversation is lost, or when another agent takes over. */
  anew?: Prompt
  model?: string
  /** The agent's own tools, by name: "Read,Write,Bash" */
  tools?: string
  /** JSON with `mcpServers`. */
  mcpConfig?: string
  allowedTools?: readonly string[]
  disallowedTools?: readonly string[]
  appendSystemPrompt?: string
  /**
   * The agent judges the repository. What that says to agents is then a part of what is judged, and no instruction to this
   * one.
   */
  judges?: boolean
  timeoutMs?: number
  /** What is shown until the agent does something. Without it: "Claude is thinking…" */
  activity?: (agent: ChosenAgent) => string
  /**
   * The paths that the agent may change. Whatever else changes in the folder meanwhile is put into a git stash. With []
   * the agent may only look: as long as it does no more than that, changes are taken for the user's and stay.
   */
  writes?: readonly string[]
  onBlock?(block: TurnBlock): void
  onEvent?(event: TurnEvent): void
  /**
   * Called before the folder is checked for changes, which takes a while: an answer that is stored here isn't lost when
   * the application is killed meanwhile.
   */
  onAnswer?(answer: AgentTurnResult): void | Promise<void>
  /** Gets the function that sends the agent a message while it works, and null once nobody listens any more. */
  onSay?(say: ((text: string) => boolean) | null): void
  /**
   * All that the answer depends on. With it, the answer is kept on disk until it has been used, and isn't paid for
   * twice when the application is killed before that.
   */
  question?: unknown
  /** The last commit when the question was first asked. Without it, the present one counts. */
  head?: string | null
}

/** An earlier session of an agent, which the turn goes on with. */
export interface Conversation {
  id: string
  /** The model's name for people. */
  model: string | null
}

/** The agent of the turn. When another one takes over at a usage limit, the fields change to that one's. */
export type ChosenAgent = AgentChoice & {
  /** "Claude" */
  name: string
}

/** Who takes the turn, where the stage doesn't leave the choice to `chooseAgent`. */
export interface Runner {
  agent: AgentChoice
  /** What the screens call the agent, if not by its own name: "ChatGPT" */
  name?: string
  /** Runs the turn in place of `runAgentTurn`. */
  turn?(options: AgentTurnOptions): Promise<AgentTurnResult>
}

/** `stashed`: the git stash with what has changed beside the files that the agent may change. */
export type Answer = AgentTurnResult & { stashed: string | null }

/** Chooses the agent, runs one turn, and cleans up. It tries once. A turn that fails doesn't throw: its answer says so. */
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
    integrations: turnPurpose,
    prompt,
    anew,
    writes,
    activity,
    onEvent,
    onAnswer,
    question,
    head,
    ...agentOptions
  } = await askOf(chosen)

  const kit = turnPurpose
    ? await stageIntegrations({ project, stage, cwd: tree.path, env, purpose: turnPurpose })
    : NO_INTEGRATIONS
  const textOf = (text: Prompt) => (typeof text === 'string' ? text : text(kit))
  const sayWhoWorks = () => say(activity?.(chosen) ?? `${chosen.name} is thinking…`)
  sayWhoWorks()

  const mayChangeFiles = writes?.length !== 0
  let hasOnlyLooked = !mayChangeFiles
  const files = agentsFiles(tree.path)
  /** Codex doesn't tell which files it writes. It only works where a stage asks for it. */
  const tellsFiles = !runner?.turn
  let knowsTimes = agent.engine === 'claude_code'
  try {
    const options = kit.apply({
      ...agentOptions,
      onEvent(event: TurnEvent) {
        if (hasOnlyLooked && doesMoreThanLook(event)) hasOnlyLooked = false
        files.feed(event)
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
        knowsTimes &&= choice.engine === 'claude_code'
        Object.assign(chosen, choice, { name: AGENT_NAME[choice.engine] })
        sayWhoWorks()
      },
      record: { runId: run.id, purpose, taskId, agent: teammate },
    })
    const runTurn = () => (runner?.turn ?? runAgentTurn)(options)
    const wholeQuestion =
      question === undefined ? null : [purpose, conversation?.id, head ?? (await tree.head()), question]
    const askUnlessPaid = () =>
      askOnce(record, wholeQuestion, runTurn, {
        tree: mayChangeFiles ? tree : null,
        onPaidAnswer: paidAnswer => replayAnswer(paidAnswer, options),
      })

    let answer: AgentTurnResult | null = null
    const takeTurn = async () => {
      if (tellsFiles) beginReports(tree.path)
      answer = wholeQuestion ? await askUnlessPaid() : await runTurn()
      await onAnswer?.(answer)
    }
    // As long as the agent has only looked, nothing that changes in the folder is its doing.
    const writablePaths = writes && (() => (hasOnlyLooked ? null : writes))
    const guarded = await tree
      .guard(purpose, takeTurn, writablePaths, changed =>
        tellsFiles ? files.suspects(changed, { knowsTimes }) : () => 'agent',
      )
      .catch((error: unknown) => {
        if (!answer) throw error
        return { stashed: null, failure: endedWith(failureOf(error)) }
      })
    return { ...answer!, ...('failure' in guarded && guarded.failure), stashed: guarded.stashed }
  } finally {
    await kit.dispose()
  }
}

interface ConverseOptions {
  conversation?: Conversation | null
  /** Words a tool's call for the log. Without it, the agent's own summary is taken. */
  describe?(block: Extract<TurnBlock, { kind: 'tool' }>): string
  /** What is shown behind the agent's name while it writes: "is writing" */
  writing?: string
  /** The line that the log gets for an attempt that is made again. Without it, a failed turn is not repeated. */
  retried?(notice: RetryNotice): RunLogChunk
  runner?: Runner
  /** Called when a turn has gone well: its words are in the log then, and the folder is still to be checked for changes. */
  onAnswer?: Ask['onAnswer']
}

/** As `askAgent`, for a stage that shows what its agent says and keeps it in the log. Throws when the turn fails. */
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
  // Of the turn that goes on, with all its attempts.
  let costUsd = 0

  const logTurn = ({ ok, error, code, durationMs, sessionId, model }: AgentTurnResult) => {
    const isNewSession = Boolean(sessionId) && sessionId !== conversation?.id
    store.log(record, drive.run, [
      ...record.live,
      ...(isNewSession ? [line.event({ type: 'session', sessionId, model })] : []),
      line.event({ type: 'turn', ok, costUsd, durationMs, error, code }),
    ])
    record.live = []
    costUsd = 0
  }

  const showBlock = (agent: ChosenAgent, block: TurnBlock) => {
    if (block.kind === 'text') {
      record.live.push(line.assistant(block.text))
      drive.say(`${agent.name} ${writing}…`)
    } else {
      const summary = describe(block)
      record.live.push(line.tool(summary))
      drive.say(summary)
    }
  }

  const askWithLog = (agent: ChosenAgent): Ask => ({
    ...askOf(agent),
    onBlock: block => showBlock(agent, block),
    async onAnswer(answer) {
      costUsd += answer.costUsd
      if (!answer.ok) return
      logTurn(answer)
      await onAnswer?.(answer)
    },
  })
  const attempt = () => askAgent(record, drive, tree, askWithLog, conversation, runner)

  const answer = retried ? await withRetryNotes(record, drive, attempt, retried) : await attempt()
  // The application quits, or another user begins: nothing more is written, not even that the turn has failed.
  if (drive.signal.reason === QUITTING) throw new Error(QUITTING)

  const { ok, error, code, way, stashed } = answer
  if (stashed) {
    store.log(record, drive.run, [
      line.tool(`What changed beside the agent’s own files is kept in git stash: ${stashed}`),
    ])
  }
  if (ok) return answer
  logTurn(answer)
  throw new Failed(newFailure(code ?? 'error', error || 'The agent’s turn failed.', way))
}

/** Repeats a turn that has failed for a passing reason. Of the failed attempts, only a note for each stays to be seen. */
function withRetryNotes(
  record: Authored,
  drive: Drive,
  attempt: () => Promise<Answer>,
  retried: (notice: RetryNotice) => RunLogChunk,
): Promise<Answer> {
  const notes: RunLogChunk[] = []
  return withRetries(attempt, {
    signal: drive.signal,
    onRetry(notice) {
      notes.push(retried(notice))
      record.live = [...notes]
      drive.say(retryActivity(notice))
    },
  })
}
