// Operations of the conversation about the deployment: the user's clicks, and the requests of the application itself.

import { givenText } from '../../../../common/json'
import { getShellEnv } from '../../../core/process'
import { fail, ok, type Result } from '../../../core/result'
import { SetupError } from '../../../deploy/compose/ports'
import { MASK, masker, secretsOf } from '../../common/deploying/setup/secrets'
import {
  isOneLine,
  isVariableName,
  type Message,
  takeVariables,
} from '../../common/deploying/setup/variables'
import { mendRun } from '../../common/mending'
import { isBusy, workNow } from '../../common/record'
import { refuseReviewers } from '../../common/reviewers'
import { isObject } from '../../common/text'
import { exclusive, no, STOPPED, start } from '../../common/work'
import { whenLost } from '../diagnosis/diagnose'
import { refuse } from '../drive/refuse'
import { CHAT, DIAGNOSIS, type Stage08Memory } from '../memory'
import { isEarly } from '../record/deployments'
import type { DeployChatMessage, Stage08View } from '../records'
import { store } from '../store'
import { dropBranch, publish } from './commit'
import {
  commitsHeldBack,
  conversationOf,
  hideSecrets,
  newMessage,
  type ReplyParts,
  saveConversation,
} from './conversation'
import { deployChanges } from './deploy-changes'
import { saveVariables } from './setup'
import { type AgentRequest, takeTurn, undeployedAfter } from './turn'

type Answer = Promise<Result<Stage08View>>

const LONGEST_REQUEST = 8000
const LONGEST_NAME = 40
const FIRST_ACTIVITY = 'Reading the deployment…'

/** Whether a deployment or an investigation runs, so that the agent has to wait. */
const isOccupied = (record: Stage08Memory): boolean => isBusy(record) || record.sideWork.has(DIAGNOSIS)

// ── Talking ──────────────────────────────────────────────────────────────────────────────────────────────────────

/**
 * Sends the user's request to the agent. Lines such as "NAME=value" in it are saved as variables, and the agent sees only their
 * names. `mends`: the agent is to fix a failed deployment. Then it claims the run, so that no colleague's computer pays for the
 * same fix.
 */
export const agentSend = (projectId: string, request: unknown, mends: unknown = false): Answer =>
  store.use(projectId, async record => {
    const typed = givenText(request, LONGEST_REQUEST)
    if (!typed) return fail('validation_failed', 'Write a request first.')

    const refusalNow = () => {
      if (record.sideWork.has(CHAT)) return fail('busy', 'The agent is still working on your last request.')
      return isOccupied(record)
        ? fail('busy', 'Wait for the deployment (or the investigation) to finish.')
        : null
    }
    const refused = refusalNow()
    if (refused) return refused

    const message = readMessage(typed, record)
    if (!message.ok) return message
    const { text, variables, offered } = message.data
    if (Object.keys(variables).length) {
      const saved = await saveVariables(record, variables)
      if (!saved.ok) return fail('validation_failed', `Couldn’t save the variables: ${saved.error.message}`)
      noteSetupChanged(record)
      // Saving takes a moment, in which other work may have begun.
      const refusedSince = refusalNow()
      if (refusedSince) return refusedSince
    }

    const mask = masker(record.setup ? secretsOf(record.setup) : [])
    return beginTurn(record, { text: mask(text), byPlovin: null, offered, mends: mends === true }, () => {})
  })

function readMessage(typed: string, { setup }: Stage08Memory): Result<Message> {
  try {
    return ok(takeVariables(typed, setup?.env ?? {}, MASK))
  } catch (error) {
    if (!(error instanceof SetupError)) throw error
    return fail('validation_failed', error.message)
  }
}

/** Notes that the setup's new values wait for a deployment, and hides them in the conversation. */
const noteSetupChanged = (record: Stage08Memory) => {
  const projectId = record.project.id
  hideSecrets(record)
  const conversation = conversationOf(projectId)
  conversation.undeployed = undeployedAfter(conversation.undeployed, {
    commit: null,
    setup: true,
    rebuild: false,
  })
  saveConversation(projectId)
}

interface Fix {
  /** There is a commit with a fix, on the base branch or held back until the user allows it. */
  ok: boolean
  sha: string | null
  /** The branch on which the commit is held back. Null: it is on the base branch. */
  keptOn: string | null
  reply: string
}

const BUSY: Fix = { ok: false, sha: null, keptOn: null, reply: 'The agent is busy with another request.' }

/**
 * The application itself asks the agent for a fix, because of what the product has printed, and waits for the reply. `publish`:
 * the user has allowed that the fix goes to the base branch without a click.
 */
export async function askForFix(projectId: string, text: string, publish: boolean): Promise<Fix> {
  let onEnd: (reply: DeployChatMessage | null) => void = () => {}
  const ended = new Promise<DeployChatMessage | null>(resolve => {
    onEnd = resolve
  })
  const begun = await store.use(projectId, record => {
    if (record.sideWork.has(CHAT)) return fail('busy', BUSY.reply)
    const mask = masker(record.setup ? secretsOf(record.setup) : [])
    return beginTurn(record, { text: mask(text), byPlovin: { publish }, offered: [] }, onEnd)
  })
  if (!begun.ok) return { ...BUSY, reply: begun.error.message }
  const reply = await ended
  const commit = reply?.change?.commit
  const hasCommit = commit != null && !commit.pushError
  return {
    ok: hasCommit,
    sha: hasCommit ? commit.sha : null,
    keptOn: commit?.keptOn ?? null,
    reply: reply?.text ?? STOPPED,
  }
}

/**
 * Begins a turn, and answers the view while it goes on. `onEnd` gets the reply when the turn is over and the next may begin. It
 * gets null when the application quits, or when another computer has taken over the run.
 */
function beginTurn(
  record: Stage08Memory,
  request: AgentRequest,
  onEnd: (reply: DeployChatMessage | null) => void,
): Result<Stage08View> {
  const projectId = record.project.id
  const conversation = conversationOf(projectId)
  conversation.messages.push({
    ...newMessage('user', request.text),
    ...(request.byPlovin && { by: 'plovin' as const }),
  })
  conversation.trail = []
  saveConversation(projectId)

  let reply: DeployChatMessage
  const addReply = (parts: ReplyParts) => {
    reply = { ...newMessage('agent', ''), ...parts }
    conversation.messages.push(reply)
    conversation.said = null
    saveConversation(projectId)
  }
  return start(
    store,
    record,
    // `whole` is what the user reads when they quit meanwhile.
    { ...workNow(FIRST_ACTIVITY), step: null, whole: 'The agent is working on a deployment request…' },
    {
      async run(job) {
        whenLost(job.signal, () => onEnd(null))
        if (request.mends) await mendRun(record, job)
        await takeTurn(record, request, job, addReply)
      },
      async failed({ message, stopped }) {
        // The reply that the agent had given already, if the turn has failed after that.
        const { said } = conversation
        const commit = said?.change?.commit
        // The turn has failed after the agent's change was committed, which can still be deployed.
        if (commit) {
          const change = { commit, setup: false, rebuild: false }
          conversation.undeployed = undeployedAfter(conversation.undeployed, change)
        }
        const why = stopped && !commit ? 'Stopped. Nothing was changed.' : message
        const text = [said?.text, why].filter(Boolean).join('\n\n')
        addReply({ ...said, text, kind: stopped && !commit ? 'stopped' : 'failed' })
      },
      ended: () => onEnd(reply),
    },
    CHAT,
  )
}

export const agentStop = (projectId: string): Answer =>
  store.use(projectId, record => {
    const turn = record.sideWork.get(CHAT)
    if (!turn) return no('The agent isn’t working on anything.')
    turn.controller.abort(STOPPED)
    turn.work = { ...turn.work, activity: 'Stopping…' }
    store.emit(record)
    return store.reply(record)
  })

// ── What the agent has asked for ─────────────────────────────────────────────────────────────────────────────────

/** Saves the values that the user has typed for the variables below a reply. Empty ones are left out. */
export const agentSetVariables = (projectId: string, typedValues: unknown): Answer =>
  store.use(projectId, async record => {
    if (!isObject(typedValues)) return fail('validation_failed', 'No variables to save.')
    const values: Record<string, string> = {}
    for (const [name, value] of Object.entries(typedValues)) {
      if (!isVariableName(name)) {
        return fail('validation_failed', `“${name.slice(0, LONGEST_NAME)}” isn’t a valid variable name.`)
      }
      if (typeof value !== 'string' || !value) continue
      if (!isOneLine(value)) return fail('validation_failed', `${name}: values must fit on one line.`)
      values[name] = value
    }
    if (!Object.keys(values).length) return fail('validation_failed', 'Enter a value first.')
    if (isOccupied(record)) return fail('busy', 'Wait for the deployment to finish.')

    const saved = await saveVariables(record, values)
    if (!saved.ok) return fail('validation_failed', saved.error.message)

    const conversation = conversationOf(projectId)
    for (const { variables = [] } of conversation.messages) {
      for (const variable of variables) {
        if (Object.hasOwn(values, variable.name)) variable.set = true
      }
    }
    noteSetupChanged(record)
    store.emit(record)
    return store.reply(record)
  })

/** Deploys the agent's changes. Commits that were held back go to the base branch first: with this click the user allows it. */
export const agentDeploy = (projectId: string): Answer =>
  store.use(projectId, async record => {
    const conversation = conversationOf(projectId)
    if (!conversation.undeployed) return no('There are no changes waiting for a deployment.')
    if (commitsHeldBack(conversation).length) {
      const refused = refuse(record, isEarly(record) ? 'phase' : 'start')
      if (refused) return refused
      const work = { ...workNow('Bringing the agent’s change to the base branch…'), step: null }
      const brought = await exclusive(store, record, () => publishHeldBack(record), work)
      if (!brought.ok) return brought
    }
    const { sha, rebuild } = conversation.undeployed ?? { sha: null, rebuild: false }
    return deployChanges(projectId, { sha, rebuild })
  })

async function publishHeldBack(record: Stage08Memory): Promise<Result<unknown>> {
  await refuseReviewers()
  const conversation = conversationOf(record.project.id)
  const env = await getShellEnv()
  for (const commit of commitsHeldBack(conversation)) {
    const { keptOn } = commit
    const published = await publish(record, commit, env)
    const { pushError, isConflict } = published
    // After a failed push the commit stays held back, and the next click tries again. With a conflict, that would lead nowhere.
    if (!pushError || isConflict) Object.assign(commit, published)
    if (pushError) {
      const { undeployed } = conversation
      // The commit can't be deployed any more, so it doesn't wait for a deployment either.
      if (commit.pushError && undeployed?.sha === commit.sha) {
        conversation.undeployed = undeployed.setup ? { ...undeployed, sha: null } : null
      }
      saveConversation(record.project.id)
      return fail('push_failed', `${pushError} The change is kept on ${keptOn}.`)
    }
    if (conversation.undeployed) conversation.undeployed.sha = published.sha
    saveConversation(record.project.id)
    await dropBranch(record, keptOn)
  }
  return ok(null)
}
