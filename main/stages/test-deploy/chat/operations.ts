// What the user does in the conversation about the deployment, and how the application itself asks its agent.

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
import { conversationOf, heldBack, hideSecrets, newMessage, type Said, save } from './conversation'
import { deployChanges } from './deploy-changes'
import { saveVariables } from './setup'
import { type Request, takeTurn, undeployedAfter } from './turn'

type Answer = Promise<Result<Stage08View>>

const LONGEST_REQUEST = 8000
const LONGEST_NAME = 40
const FIRST = 'Reading the deployment…'

const isTaken = (record: Stage08Memory): boolean => isBusy(record) || record.beside.has(DIAGNOSIS)

// ── Talking ──────────────────────────────────────────────────────────────────────────────────────────────────────

export const agentSend = (projectId: string, given: unknown, mends: unknown = false): Answer =>
  store.use(projectId, async record => {
    const typed = givenText(given, LONGEST_REQUEST)
    if (!typed) return fail('validation_failed', 'Write a request first.')
    const busy = () => {
      if (record.beside.has(CHAT)) return fail('busy', 'The agent is still working on your last request.')
      return isTaken(record)
        ? fail('busy', 'Wait for the deployment (or the investigation) to finish.')
        : null
    }
    const refused = busy()
    if (refused) return refused
    const message = readMessage(typed, record)
    if (!message.ok) return message
    const { text, variables, offered } = message.data
    if (Object.keys(variables).length) {
      const saved = await saveVariables(record, variables)
      if (!saved.ok) return fail('validation_failed', `Couldn’t save the variables: ${saved.error.message}`)
      noteSetup(record)
      const late = busy()
      if (late) return late
    }
    const mask = masker(record.setup ? secretsOf(record.setup) : [])
    return begin(record, { text: mask(text), byPlovin: null, offered, mends: mends === true }, () => {})
  })

function readMessage(typed: string, { setup }: Stage08Memory): Result<Message> {
  try {
    return ok(takeVariables(typed, setup?.env ?? {}, MASK))
  } catch (error) {
    if (!(error instanceof SetupError)) throw error
    return fail('validation_failed', error.message)
  }
}

const noteSetup = (record: Stage08Memory) => {
  const projectId = record.project.id
  hideSecrets(record)
  const conversation = conversationOf(projectId)
  conversation.undeployed = undeployedAfter(conversation.undeployed, null, true, false)
  save(projectId)
}

interface Fix {
  /** A commit has got to the base branch, or waits for the user's word. */
  ok: boolean
  sha: string | null
  /** The branch on which the commit waits. */
  keptOn: string | null
  reply: string
}

const BUSY: Fix = { ok: false, sha: null, keptOn: null, reply: 'The agent is busy with another request.' }

/**
 * The application asks by itself, because of what the product has printed. Only where the user has switched that on, `publish`
 * brings the fix to the base branch without a click. Ends with the turn.
 */
export async function askForFix(projectId: string, text: string, publish: boolean): Promise<Fix> {
  let over: (reply: DeployChatMessage | null) => void = () => {}
  const ended = new Promise<DeployChatMessage | null>(resolve => {
    over = resolve
  })
  const begun = await store.use(projectId, record => {
    if (record.beside.has(CHAT)) return fail('busy', BUSY.reply)
    const mask = masker(record.setup ? secretsOf(record.setup) : [])
    return begin(record, { text: mask(text), byPlovin: { publish }, offered: [] }, over)
  })
  if (!begun.ok) return { ...BUSY, reply: begun.error.message }
  const reply = await ended
  const commit = reply?.change?.commit
  const isThere = commit != null && !commit.pushError
  return {
    ok: isThere,
    sha: isThere ? commit.sha : null,
    keptOn: commit?.keptOn ?? null,
    reply: reply?.text ?? STOPPED,
  }
}

/** `over` hears the reply when the next one may be asked for. Null: nobody waits for it any more. */
function begin(
  record: Stage08Memory,
  request: Request,
  over: (reply: DeployChatMessage | null) => void,
): Result<Stage08View> {
  const projectId = record.project.id
  const conversation = conversationOf(projectId)
  conversation.messages.push({
    ...newMessage('user', request.text),
    ...(request.byPlovin && { by: 'plovin' as const }),
  })
  conversation.trail = []
  save(projectId)
  let reply: DeployChatMessage
  const answer = (said: Said) => {
    reply = { ...newMessage('agent', ''), ...said }
    conversation.messages.push(reply)
    conversation.said = null
    save(projectId)
  }
  return start(
    store,
    record,
    { ...workNow(FIRST), step: null, whole: 'The agent is working on a deployment request…' },
    {
      async run(job) {
        whenLost(job.signal, () => over(null))
        if (request.mends) await mendRun(record, job)
        await takeTurn(record, request, job, answer)
      },
      async failed({ message, stopped }) {
        const { said } = conversation
        const commit = said?.change?.commit
        if (commit) conversation.undeployed = undeployedAfter(conversation.undeployed, commit, false, false)
        const why = stopped && !commit ? 'Stopped. Nothing was changed.' : message
        const text = [said?.text, why].filter(Boolean).join('\n\n')
        answer({ ...said, text, kind: stopped && !commit ? 'stopped' : 'failed' })
      },
      ended: () => over(reply),
    },
    CHAT,
  )
}

export const agentStop = (projectId: string): Answer =>
  store.use(projectId, record => {
    const turn = record.beside.get(CHAT)
    if (!turn) return no('The agent isn’t working on anything.')
    turn.controller.abort(STOPPED)
    turn.work = { ...turn.work, activity: 'Stopping…' }
    store.emit(record)
    return store.reply(record)
  })

// ── What the agent has asked for ─────────────────────────────────────────────────────────────────────────────────

export const agentSetVariables = (projectId: string, given: unknown): Answer =>
  store.use(projectId, async record => {
    if (!isObject(given)) return fail('validation_failed', 'No variables to save.')
    const values: Record<string, string> = {}
    for (const [name, value] of Object.entries(given)) {
      if (!isVariableName(name)) {
        return fail('validation_failed', `“${name.slice(0, LONGEST_NAME)}” isn’t a valid variable name.`)
      }
      if (typeof value !== 'string' || !value) continue
      if (!isOneLine(value)) return fail('validation_failed', `${name}: values must fit on one line.`)
      values[name] = value
    }
    if (!Object.keys(values).length) return fail('validation_failed', 'Enter a value first.')
    if (isTaken(record)) return fail('busy', 'Wait for the deployment to finish.')
    const saved = await saveVariables(record, values)
    if (!saved.ok) return fail('validation_failed', saved.error.message)
    const conversation = conversationOf(projectId)
    for (const { variables = [] } of conversation.messages) {
      for (const variable of variables) {
        if (Object.hasOwn(values, variable.name)) variable.set = true
      }
    }
    noteSetup(record)
    store.emit(record)
    return store.reply(record)
  })

/** What waits for the user's word gets to the base branch first. */
export const agentDeploy = (projectId: string): Answer =>
  store.use(projectId, async record => {
    const conversation = conversationOf(projectId)
    if (!conversation.undeployed) return no('There are no changes waiting for a deployment.')
    if (heldBack(conversation).length) {
      const refused = refuse(record, isEarly(record) ? 'phase' : 'start')
      if (refused) return refused
      const work = { ...workNow('Bringing the agent’s change to the base branch…'), step: null }
      const brought = await exclusive(store, record, () => bringHeldBack(record), work)
      if (!brought.ok) return brought
    }
    const { sha, rebuild } = conversation.undeployed ?? { sha: null, rebuild: false }
    return deployChanges(projectId, { sha, rebuild })
  })

async function bringHeldBack(record: Stage08Memory): Promise<Result<unknown>> {
  await refuseReviewers()
  const conversation = conversationOf(record.project.id)
  const env = await getShellEnv()
  for (const commit of heldBack(conversation)) {
    const { keptOn } = commit
    const brought = await publish(record, commit, env)
    const { pushError, isConflict } = brought
    // The next click tries again, unless that leads nowhere.
    if (!pushError || isConflict) Object.assign(commit, brought)
    if (pushError) {
      const { undeployed } = conversation
      // A deployment wouldn't have it.
      if (commit.pushError && undeployed?.sha === commit.sha) {
        conversation.undeployed = undeployed.setup ? { ...undeployed, sha: null } : null
      }
      save(record.project.id)
      return fail('push_failed', `${pushError} The change is kept on ${keptOn}.`)
    }
    if (conversation.undeployed) conversation.undeployed.sha = brought.sha
    save(record.project.id)
    await dropBranch(record, keptOn)
  }
  return ok(null)
}
