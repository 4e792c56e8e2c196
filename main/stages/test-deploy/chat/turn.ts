// One turn of the agent that the user talks to about the deployment: it works in a copy of the base branch, and deploys nothing.

import { chooseAgent, FILE_TOOLS, runAgentTurn, TurnTracker } from '../../../agents'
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
import { conversationOf, heldBack, type Said, save } from './conversation'
import { chatPrompt, chatProtocol, hearsProduct } from './prompt'
import { changesOf, needsBuild, shown, sortOut } from './proposal'
import { type Reply, replyIn, usualSubject } from './reply'
import { patchSetup } from './setup'

const LONGEST_TURN_MS = 30 * 60_000
const TRAIL = 6

const WORKS = {
  tools: `${FILE_TOOLS},Bash,TodoWrite,WebFetch,WebSearch`,
  allowedTools: ['Bash', 'WebFetch', 'WebSearch'],
  disallowedTools: [
    ...GIT_GUARDS,
    ...['git add', 'docker', 'ssh', 'scp', 'rsync'].map(command => `Bash(${command}:*)`),
  ],
}

/** An agent that reads what the product prints runs no command and opens no address. */
const EDITS = {
  tools: FILE_TOOLS,
  allowedTools: [],
  disallowedTools: ['Bash', 'NotebookEdit', 'WebFetch', 'WebSearch'],
}

export interface Request {
  /** Without any secret. */
  text: string
  /** The application asks, because of what the product has printed. `publish`: the user lets it bring fixes to the base branch. */
  byPlovin: { publish: boolean } | null
  /** Variables that the user has named, and that are set already. */
  offered: readonly string[]
  /** Others wait with the run until the turn is over: a mere question mustn't keep them from deploying. */
  mends?: boolean
}

/** `answer` hears the reply as soon as all is done, while its folder is still cleared away. Throws when the reason is to be told instead. */
export async function takeTurn(
  record: Stage08Memory,
  request: Request,
  { signal, say }: Job,
  answer: (said: Said) => void,
): Promise<void> {
  await refuseReviewers()
  const conversation = conversationOf(record.project.id)
  const mask = masker(record.setup ? secretsOf(record.setup) : [])
  const env = await getShellEnv()
  const hears = request.byPlovin !== null || hearsProduct(record)
  say('Fetching the deploy branch…')
  const checkout = await openRepository(record.project, { env, signal })
  // Without the network, the agent works on what is here.
  await fetchNewest(checkout, signal).catch(() => signal.throwIfAborted())
  record.checkout = checkout
  // What came out of the product's log waits for the user, unless they have said otherwise.
  const publishes = request.byPlovin?.publish ?? !hears
  const newest = await newestCommit(checkout, record.project)
  const held = publishes ? undefined : heldBack(conversation).at(-1)?.sha
  const isOnTop = held !== undefined && (await isBuiltOn(checkout, held, newest))
  const sha = isOnTop ? held : newest
  signal.throwIfAborted()
  await inWorkTree(checkout, sha, async cwd => {
    const copy = await openCopy(checkout, cwd, sha, record.project.facts.branch)
    // Gemini CLI writes no Dockerfile without a shell.
    const tools = hears ? record.stage.tools.filter(tool => tool !== 'gemini') : record.stage.tools
    const agent = await chooseAgent(null, env, tools)
    signal.throwIfAborted()
    say('Reading the request…')
    const earlier = conversation.messages.slice(0, -1)
    const asked = { request: request.text, earlier, hears, base: copy.base, sha: newest, isOnTop }
    const tracker = new TurnTracker(cwd)
    const [runId = record.runs.at(-1)?.id] = record.deployments[0]
      ? runsOfDeployment(record, record.deployments[0])
      : []
    const turn = await runAgentTurn({
      ...(hears ? EDITS : WORKS),
      agent,
      cwd,
      sessionId: null,
      env,
      signal,
      timeoutMs: LONGEST_TURN_MS,
      prompt: mask(chatPrompt(record, asked)),
      appendSystemPrompt: chatProtocol(hears),
      ...(runId && { record: { runId, purpose: 'deploy_agent' } }),
      onWait: say,
      onEvent(event) {
        if (!tracker.feed(event)) return
        conversation.trail = trailOf(tracker, TRAIL).map(mask)
        say(conversation.trail.at(-1) ?? 'Working…')
      },
    })
    signal.throwIfAborted()
    if (!turn.ok) throw new Error(mask(turn.error || 'The agent stopped without an answer.'))
    const reply = replyIn(mask(turn.text), new Set(Object.keys(record.setup?.env ?? {})))
    const said: Said = {
      text: reply.text,
      model: tracker.model ?? turn.model,
      costUsd: turn.costUsd,
      ...(hears && { heard: true }),
      variables: variablesOf(reply, request.offered),
      commands: reply.commands,
    }
    // Whatever happens from here on, it is told of.
    conversation.said = said
    save(record.project.id)
    say('Committing the changes…')
    answer({ ...said, ...(await change(record, copy, { request, reply, hears, publishes, mask })) })
  })
}

const OFFER = 'It is set already: a new value replaces it.'

function variablesOf({ variables }: Reply, offered: readonly string[]): Reply['variables'] {
  const others = offered.filter(name => !variables.some(variable => variable.name === name))
  return [...variables, ...others.map(name => ({ name, why: OFFER, set: true }))]
}

interface Wanted {
  request: Request
  reply: Reply
  hears: boolean
  publishes: boolean
  mask(text: string): string
}

type Change = NonNullable<Said['change']>

/** What the agent wants to have changed, as far as it may. */
async function change(
  record: Stage08Memory,
  copy: Copy,
  { request, reply, hears, publishes, mask }: Wanted,
): Promise<Pick<Said, 'text' | 'kind' | 'change' | 'suggested'>> {
  const conversation = conversationOf(record.project.id)
  const wording = {
    subject: mask(reply.subject ?? usualSubject(request.text)),
    request: mask(request.text),
  }
  const done: Change = { setup: [], commit: null }
  const note = (part: Partial<Change>) => {
    conversation.said = { text: reply.text, ...conversation.said, change: Object.assign(done, part) }
    save(record.project.id)
  }
  const commit = await commitChanges(copy, record, wording)
  if (commit) note({ commit })
  const said = [reply.text]
  const { own, suggested, left } = sortOut(reply.proposal, request.byPlovin ? '' : request.text, hears)
  const setup = changesOf(own, record.setup && viewSetup(record.setup))
  if (setup.length) {
    const saved = await patchSetup(record, own)
    if (saved.ok) note({ setup })
    else said.push(`Plovin couldn’t apply the setup change: ${saved.error.message}`)
  }
  const ports = left.ports ?? left.hostPorts
  if (ports) {
    said.push(
      `It suggests these ports: ${shown(ports)}. Set them in the environment’s setup if you want them.`,
    )
  }

  if (commit && publishes) {
    note({ commit: await publish(record, commit, record.checkout ? await getShellEnv() : {}) })
    if (done.commit?.pushed) await dropBranch(record, commit.keptOn)
  }
  const isSetUp = done.setup.length > 0
  conversation.undeployed = undeployedAfter(conversation.undeployed, done.commit, isSetUp, needsBuild(own))
  const isChanged = isSetUp || done.commit !== null
  return {
    text: said.join('\n\n'),
    kind: reply.kind === 'answer' && isChanged ? 'changed' : reply.kind,
    ...(isChanged && { change: done }),
    ...(suggested && { suggested }),
  }
}

/** A commit that the remote has refused can't be deployed. */
export function undeployedAfter(
  before: UndeployedChange | null,
  commit: AgentCommit | null,
  setup: boolean,
  rebuild: boolean,
): UndeployedChange | null {
  const isDeployable = commit !== null && !commit.pushError
  if (!isDeployable && !setup) return before
  return {
    sha: isDeployable ? commit.sha : (before?.sha ?? null),
    setup: setup || (before?.setup ?? false),
    rebuild: (setup && rebuild) || (before?.rebuild ?? false),
  }
}
