// The conversation about a project's test deployment, in a small file of this computer. It has no variable's value in it.

import { settingsFile } from '../../../core/settings-file'
import { masker, secretsOf } from '../../common/deploying/setup/secrets'
import { projectFile } from '../../common/project-file'
import { isObject } from '../../common/text'
import { CHAT, type Stage08Memory } from '../memory'
import type { AgentCommit, DeployChatMessage, DeployChatView, DriveMode, UndeployedChange } from '../records'

const MOST_MESSAGES = 100

interface Conversation {
  /** Oldest first. */
  messages: DeployChatMessage[]
  undeployed: UndeployedChange | null
  /** Made in the turn under way: whoever quits in the middle of it finds it in the answer. */
  unfinished: AgentCommit | null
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

/** Anything may stand in a file. */
const conversationIn = ({ messages, undeployed, unfinished }: Partial<Kept>): Conversation => ({
  messages: Array.isArray(messages) ? messages.filter(isObject).map(message => message as never) : [],
  undeployed: isObject(undeployed) ? undeployed : null,
  unfinished: isObject(unfinished) ? unfinished : null,
  trail: [],
})

/** The application has ended in the middle of a turn, or the user had left it. */
function endCutOff(projectId: string): void {
  const conversation = conversationOf(projectId)
  const { unfinished: commit, undeployed, messages } = conversation
  if (messages.at(-1)?.from !== 'user') return
  const what = commit ? `Its change is kept on ${commit.keptOn}.` : 'Nothing was changed.'
  conversation.messages.push({
    ...newMessage('agent', `Stopped. Plovin ended before the agent did. ${what}`),
    kind: 'stopped',
    ...(commit && { change: { setup: [], commit } }),
  })
  if (commit) {
    conversation.undeployed = { setup: false, ...undeployed, sha: commit.sha, rebuild: true }
  }
  conversation.unfinished = null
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
  const { messages, undeployed, unfinished } = conversation
  try {
    fileOf(projectId).write({ messages, undeployed, unfinished })
  } catch (error) {
    console.warn('[plovin] The conversation about the deployment can’t be kept:', error)
  }
}

const random = () => Math.random().toString(36).slice(2, 7).padEnd(5, '0')

export const newMessage = (from: DeployChatMessage['from'], text: string): DeployChatMessage => ({
  id: `${Date.now().toString(36)}${random()}`,
  at: new Date().toISOString(),
  ...{ from, text },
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
