// One turn of the agent that the user talks to about the deployment: it works in a copy of the base branch, and deploys nothing.

import { chooseAgent, FILE_TOOLS, runAgentTurn, TurnTracker } from '../../../agents'
import type { Env } from '../../../core/platform'
import { getShellEnv } from '../../../core/process'
import { inWorkTree } from '../../../git'
import { GIT_GUARDS } from '../../build'
import { fetchNewest, newestCommit, openRepository } from '../../common/deploying/commit'
import { viewSetup } from '../../common/deploying/setup/fields'
import { masker, secretsOf } from '../../common/deploying/setup/secrets'
import { refuseReviewers } from '../../common/reviewers'
import type { Job } from '../../common/work'
import { trailOf } from '../diagnosis/investigate'
import type { Stage08Memory } from '../memory'
import { runsOfDeployment } from '../record/deployments'
import type { AgentCommit, UndeployedChange } from '../records'
import { type Copy, commitChanges, dropBranch, isBuiltOn, openCopy, publish } from './commit'
import { commitsHeldBack, conversationOf, type ReplyParts, saveConversation } from './conversation'
import { chatPrompt, chatProtocol, hasFailedInProduct } from './prompt'
import { changesOf, needsBuild, shown, sortProposal } from './proposal'
import { fallbackSubject, type Reply, replyIn } from './reply'
import { patchSetup } from './setup'

const LONGEST_TURN_MS = 30 * 60_000
/** How many of the agent's latest actions are shown. */
const TRAIL_LINES = 6

/** An agent that sees nothing of the product's output may run commands, but none that deploy. */
const WITH_COMMANDS = {
  tools: `${FILE_TOOLS},Bash,TodoWrite,WebFetch,WebSearch`,
  allowedTools: ['Bash', 'WebFetch', 'WebSearch'],
  disallowedTools: [
    ...GIT_GUARDS,
    ...['git add', 'docker', 'ssh', 'scp', 'rsync'].map(command => `Bash(${command}:*)`),
  ],
}

/** An agent that reads what the product prints may only read and edit files: it runs no command, and opens no address. */
const EDITS_ONLY = {
  tools: FILE_TOOLS,
  allowedTools: [],
  disallowedTools: ['Bash', 'NotebookEdit', 'WebFetch', 'WebSearch'],
}

export interface AgentRequest {
  /** Has no secret values in it. */
  text: string
  /**
   * Set when the application itself asks, because of what the product has printed. `publish`: the user has allowed that such
   * fixes go to the base branch without a click.
   */
  byPlovin: { publish: boolean } | null
  /** Variables that the user has named in the request and that have a value already. */
  offered: readonly string[]
  /** The turn mends a failed run, which it claims. A mere question doesn't: others would have to wait with their deployments. */
  mends?: boolean
}

/**
 * Takes one turn. `answer` gets the reply as soon as everything is done, while the agent's copy is still being removed. Throws
 * when there is no reply, only a reason.
 */
export async function takeTurn(
  record: Stage08Memory,
  request: AgentRequest,
  job: Job,
  answer: (reply: ReplyParts) => void,
): Promise<void> {
  await refuseReviewers()
  const conversation = conversationOf(record.project.id)
  const mask = masker(record.setup ? secretsOf(record.setup) : [])
  const env = await getShellEnv()
  const seesProductOutput = request.byPlovin !== null || hasFailedInProduct(record)

  job.say('Fetching the deploy branch…')
  const checkout = await openRepository(record.project, { env, signal: job.signal })
  // Without a network, the agent works on the commits that are here.
  await fetchNewest(checkout, job.signal).catch(() => job.signal.throwIfAborted())
  record.checkout = checkout

  // A change that may come out of the product's log waits for the user, unless they have allowed it beforehand. The next turn
  // then begins with the waiting commit, as long as nothing else has got to the base branch.
  const mayPublish = request.byPlovin?.publish ?? !seesProductOutput
  const newest = await newestCommit(checkout, record.project)
  const heldCommit = mayPublish ? undefined : commitsHeldBack(conversation).at(-1)?.sha
  const isOnTop = heldCommit !== undefined && (await isBuiltOn(checkout, heldCommit, newest))
  const sha = isOnTop ? heldCommit : newest
  job.signal.throwIfAborted()

  await inWorkTree(checkout, sha, async path => {
    const copy = await openCopy(checkout, path, sha, record.project.facts.branch)
    const turn = { request, seesProductOutput, mayPublish, mask }
    const { reply, replyParts } = await askAgent(record, copy, { ...turn, newest, isOnTop, env, job })
    // From here on, the reply is kept, so that it can be shown even if the application ends now.
    conversation.said = replyParts
    saveConversation(record.project.id)
    job.say('Committing the changes…')
    answer({ ...replyParts, ...(await carryOut(record, copy, reply, turn)) })
  })
}

/** What holds for the whole turn. */
interface Turn {
  request: AgentRequest
  /** The agent reads what the product has printed, and any visitor of the product can have a part in that. */
  seesProductOutput: boolean
  /** Its changes go to the base branch at once. Otherwise they wait for the user. */
  mayPublish: boolean
  /** Hides secret values in a text. */
  mask(text: string): string
}

interface Question extends Turn {
  /** The newest commit of the base branch. */
  newest: string
  /** The copy has earlier changes of the agent on top of that commit. */
  isOnTop: boolean
  env: Env
  job: Job
}

async function askAgent(
  record: Stage08Memory,
  copy: Copy,
  { request, seesProductOutput, mask, newest, isOnTop, env, job }: Question,
): Promise<{ reply: Reply; replyParts: ReplyParts }> {
  const { signal, say } = job
  const conversation = conversationOf(record.project.id)
  // Gemini CLI's tools for files refuse build files such as a Dockerfile, and without a shell it can't write them in another way.
  const tools = seesProductOutput ? record.stage.tools.filter(tool => tool !== 'gemini') : record.stage.tools
  const agent = await chooseAgent(null, env, tools)
  signal.throwIfAborted()

  say('Reading the request…')
  const prompt = chatPrompt(record, {
    request: request.text,
    earlier: conversation.messages.slice(0, -1),
    seesProductOutput,
    base: copy.base,
    sha: newest,
    isOnTop,
  })
  const tracker = new TurnTracker(copy.path)
  const [deployment] = record.deployments
  const [deploymentRun] = deployment ? runsOfDeployment(record, deployment) : []
  const runId = deploymentRun ?? record.runs.at(-1)?.id
  const turn = await runAgentTurn({
    ...(seesProductOutput ? EDITS_ONLY : WITH_COMMANDS),
    agent,
    cwd: copy.path,
    sessionId: null,
    env,
    signal,
    timeoutMs: LONGEST_TURN_MS,
    prompt: mask(prompt),
    appendSystemPrompt: chatProtocol(seesProductOutput),
    ...(runId && { record: { runId, purpose: 'deploy_agent' } }),
    onWait: say,
    onEvent(event) {
      if (!tracker.feed(event)) return
      conversation.trail = trailOf(tracker, TRAIL_LINES).map(mask)
      say(conversation.trail.at(-1) ?? 'Working…')
    },
  })
  signal.throwIfAborted()
  if (!turn.ok) throw new Error(mask(turn.error || 'The agent stopped without an answer.'))

  const reply = replyIn(mask(turn.text), new Set(Object.keys(record.setup?.env ?? {})))
  const replyParts: ReplyParts = {
    text: reply.text,
    model: tracker.model ?? turn.model,
    costUsd: turn.costUsd,
    // Marks the reply, so that agents which may run commands don't get to read it later.
    ...(seesProductOutput && { heard: true }),
    variables: variablesOf(reply, request.offered),
    commands: reply.commands,
  }
  return { reply, replyParts }
}

const ALREADY_SET = 'It is set already: a new value replaces it.'

/** The variables that the agent asks for, and those that the user has named: both can be set below the reply. */
function variablesOf({ variables }: Reply, offered: readonly string[]): Reply['variables'] {
  const others = offered.filter(name => !variables.some(variable => variable.name === name))
  return [...variables, ...others.map(name => ({ name, why: ALREADY_SET, set: true }))]
}

type Change = NonNullable<ReplyParts['change']>

/** Commits the agent's edits, and changes the setup as far as the agent may. Answers the parts of the reply that tell of it. */
async function carryOut(
  record: Stage08Memory,
  copy: Copy,
  reply: Reply,
  { request, seesProductOutput, mayPublish, mask }: Turn,
): Promise<Pick<ReplyParts, 'text' | 'kind' | 'change' | 'suggested'>> {
  const conversation = conversationOf(record.project.id)
  const doneChange: Change = { setup: [], commit: null }
  const noteDone = (part: Partial<Change>) => {
    Object.assign(doneChange, part)
    conversation.said = { text: reply.text, ...conversation.said, change: doneChange }
    saveConversation(record.project.id)
  }

  const commit = await commitChanges(copy, record, {
    subject: mask(reply.subject ?? fallbackSubject(request.text)),
    request: mask(request.text),
  })
  if (commit) noteDone({ commit })

  const texts = [reply.text]
  // An address, and here and there a port, is only changed when the user has named the new value. What the application has written
  // itself doesn't count for that.
  const userText = request.byPlovin ? '' : request.text
  const { accepted, suggested, portsForUser } = sortProposal(reply.proposal, userText, seesProductOutput)
  const setup = changesOf(accepted, record.setup && viewSetup(record.setup))
  if (setup.length) {
    const saved = await patchSetup(record, accepted)
    if (saved.ok) noteDone({ setup })
    else texts.push(`Plovin couldn’t apply the setup change: ${saved.error.message}`)
  }
  const ports = portsForUser.ports ?? portsForUser.hostPorts
  if (ports) {
    texts.push(
      `It suggests these ports: ${shown(ports)}. Set them in the environment’s setup if you want them.`,
    )
  }

  if (commit && mayPublish) {
    noteDone({ commit: await publish(record, commit, record.checkout ? await getShellEnv() : {}) })
    if (doneChange.commit?.pushed) await dropBranch(record, commit.keptOn)
  }

  const hasChangedSetup = doneChange.setup.length > 0
  conversation.undeployed = undeployedAfter(conversation.undeployed, {
    commit: doneChange.commit,
    setup: hasChangedSetup,
    rebuild: needsBuild(accepted),
  })
  const isChanged = hasChangedSetup || doneChange.commit !== null
  return {
    text: texts.join('\n\n'),
    kind: reply.kind === 'answer' && isChanged ? 'changed' : reply.kind,
    ...(isChanged && { change: doneChange }),
    ...(suggested && { suggested }),
  }
}

interface NewChange extends Pick<UndeployedChange, 'setup' | 'rebuild'> {
  commit: AgentCommit | null
}

/** Adds a change to those that wait for a deployment. A commit that the remote has refused can't be deployed, and doesn't count. */
export function undeployedAfter(
  earlier: UndeployedChange | null,
  { commit, setup, rebuild }: NewChange,
): UndeployedChange | null {
  const isDeployable = commit !== null && !commit.pushError
  if (!isDeployable && !setup) return earlier
  return {
    sha: isDeployable ? commit.sha : (earlier?.sha ?? null),
    setup: setup || (earlier?.setup ?? false),
    rebuild: (setup && rebuild) || (earlier?.rebuild ?? false),
  }
}
