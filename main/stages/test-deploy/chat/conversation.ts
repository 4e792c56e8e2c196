// The conversation about a project's test deployment, in a small file of this computer. It has no variable's value in it.

import { settingsFile } from '../../../core/settings-file'
import { masker, secretsOf } from '../../common/deploying/setup/secrets'
import { projectFile } from '../../common/project-file'
import { isObject } from '../../common/text'
import { CHAT, type Stage08Memory } from '../memory'
import type { AgentCommit, DeployChatMessage, DeployChatView, DriveMode, UndeployedChange } from '../records'

const MOST_MESSAGES = 100

/** A reply as far as it is known. */
export type Said = Omit<DeployChatMessage, 'id' | 'at' | 'from'>

interface Conversation {
  /** Oldest first. */
  messages: DeployChatMessage[]
  undeployed: UndeployedChange | null
  /** By the agent of the turn under way, before that was carried out: whoever quits in the middle of it finds it in the answer. */
  said: Said | null
  /** The agent's latest lines in the turn under way. */
  trail: string[]
}

const conversations = new Map<string, Conversation>()

type Kept = Omit<Conversation, 'trail'>

const fileOf = (projectId: string) => settingsFile<Kept>(projectFile('stage08', projectId, 'agent.json'))

export function conversationOf(projectId: string): Conversation {
  const file = fileOf(projectId)
  const known = conversations.get(file.path()) ?? conversationIn(file.read())
  conversations.set(file.path(), known)
  return known
}

/** Earlier versions kept nothing of the turn under way but its commit. */
type KeptBefore = Kept & { unfinished?: AgentCommit | null }

/** Anything may stand in a file. */
const conversationIn = ({ messages, undeployed, said, unfinished }: Partial<KeptBefore>): Conversation => ({
  messages: Array.isArray(messages) ? messages.filter(isObject).map(message => message as never) : [],
  undeployed: isObject(undeployed) ? undeployed : null,
  said: isObject(said)
    ? said
    : isObject(unfinished)
      ? { text: '', change: { setup: [], commit: unfinished } }
      : null,
  trail: [],
})

/** The application has ended in the middle of a turn, or the user had left it. */
function endCutOff(projectId: string): void {
  const conversation = conversationOf(projectId)
  const { said, undeployed, messages } = conversation
  if (messages.at(-1)?.from !== 'user') return
  const { setup = [], commit = null } = said?.change ?? {}
  const place = commit && (commit.keptOn ? `kept on ${commit.keptOn}` : `on ${commit.branch}`)
  const what = place
    ? `Its change is ${place}.`
    : `${setup.length ? 'Only the setup' : 'Nothing'} was changed.`
  const why = `Stopped. Plovin ended before ${said ? 'this was carried out' : 'the agent did'}. ${what}`
  const text = [said?.text, why].filter(Boolean).join('\n\n')
  conversation.messages.push({ ...newMessage('agent', text), ...said, text, kind: 'stopped' })
  if (commit || setup.length) {
    conversation.undeployed = {
      sha: commit?.sha ?? undeployed?.sha ?? null,
      setup: setup.length > 0 || undeployed?.setup === true,
      rebuild: true,
    }
  }
  conversation.said = null
  save(projectId)
}

/** Somebody may have talked about a value before it became a variable's. */
export function hideSecrets({ project, setup }: Pick<Stage08Memory, 'project' | 'setup'>): void {
  const conversation = conversationOf(project.id)
  if (!setup || !conversation.messages.length) return
  const mask = masker(secretsOf(setup))
  conversation.messages = conversation.messages.map(message => ({ ...message, text: mask(message.text) }))
  save(project.id)
}

/** What can't be written is known until the application ends. */
export function save(projectId: string): void {
  const conversation = conversationOf(projectId)
  conversation.messages = conversation.messages.slice(-MOST_MESSAGES)
  const { messages, undeployed, said } = conversation
  try {
    fileOf(projectId).write({ messages, undeployed, said })
  } catch (error) {
    console.warn('[plovin] The conversation about the deployment can’t be kept:', error)
  }
}

const random = () => Math.random().toString(36).slice(2, 7).padEnd(5, '0')

export const newMessage = (from: DeployChatMessage['from'], text: string): DeployChatMessage => ({
  id: `${Date.now().toString(36)}${random()}`,
  at: new Date().toISOString(),
  from,
  text,
})

/** Commits that wait for the user's word: they came out of what the product has printed. */
export const heldBack = ({ messages }: Conversation): AgentCommit[] =>
  messages.flatMap(({ change }) => {
    const commit = change?.commit
    return commit?.keptOn && !commit.pushed && !commit.pushError ? commit : []
  })

/** A deployment begins, and takes along what it can: only a new one has the newest code. */
export function deploying(projectId: string, mode: DriveMode): void {
  const conversation = conversationOf(projectId)
  if (!conversation.undeployed || mode === 'rollback') return
  const isNew = mode === 'start' || mode === 'phase'
  const sha = isNew ? (heldBack(conversation).at(-1)?.sha ?? null) : conversation.undeployed.sha
  conversation.undeployed = sha ? { sha, setup: false, rebuild: false } : null
  save(projectId)
}

export function viewConversation({ project, beside }: Stage08Memory): DeployChatView {
  const work = beside.get(CHAT)?.work
  if (!work) endCutOff(project.id)
  const { messages, undeployed, trail } = conversationOf(project.id)
  return { messages, undeployed, working: work ? { ...work, trail } : null }
}
