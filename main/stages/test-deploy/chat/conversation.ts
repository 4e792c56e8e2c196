// Keeps the conversation about a project's test deployment in a small file on this computer. Values of variables are hidden in it.

import { settingsFile } from '../../../core/settings-file'
import { masker, secretsOf } from '../../common/deploying/setup/secrets'
import { projectFile } from '../../common/project-file'
import { isObject } from '../../common/text'
import { CHAT, type Stage08Memory } from '../memory'
import type { AgentCommit, DeployChatMessage, DeployChatView, DriveMode, UndeployedChange } from '../records'

const MOST_MESSAGES = 100

/** A reply of the agent, before it becomes a message. */
export type ReplyParts = Omit<DeployChatMessage, 'id' | 'at' | 'from'>

interface Conversation {
  /** Oldest first. */
  messages: DeployChatMessage[]
  undeployed: UndeployedChange | null
  /**
   * The agent's reply, while its changes are still being carried out. If the application quits in the middle of that, the reply
   * can still be shown later.
   */
  said: ReplyParts | null
  /** What the agent has done last in the turn under way, one line for each action. */
  trail: string[]
}

/** By the path of the file. */
const conversations = new Map<string, Conversation>()

type StoredConversation = Omit<Conversation, 'trail'>

const conversationFile = (projectId: string) =>
  settingsFile<StoredConversation>(projectFile('stage08', projectId, 'agent.json'))

export function conversationOf(projectId: string): Conversation {
  const file = conversationFile(projectId)
  const conversation = conversations.get(file.path()) ?? readConversation(file.read())
  conversations.set(file.path(), conversation)
  return conversation
}

/** Turns the file's content into a conversation. Every part is checked: the file may be damaged. */
function readConversation({ messages, undeployed, said }: Partial<StoredConversation>): Conversation {
  return {
    messages: Array.isArray(messages) ? messages.filter(isObject) : [],
    undeployed: isObject(undeployed) ? undeployed : null,
    said: isObject(said) ? said : null,
    trail: [],
  }
}

/** Adds a reply where the last request has none: the application has ended in the middle of that turn. */
function endInterruptedTurn(projectId: string): void {
  const conversation = conversationOf(projectId)
  const { said, undeployed, messages } = conversation
  if (messages.at(-1)?.from !== 'user') return

  const { setup = [], commit = null } = said?.change ?? {}
  const place = commit && (commit.keptOn ? `kept on ${commit.keptOn}` : `on ${commit.branch}`)
  const whatChanged = place
    ? `Its change is ${place}.`
    : `${setup.length ? 'Only the setup' : 'Nothing'} was changed.`
  const why = `Stopped. Plovin ended before ${said ? 'this was carried out' : 'the agent did'}. ${whatChanged}`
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
  saveConversation(projectId)
}

/**
 * Hides the values of all variables in the messages so far: somebody may have written a value before it was saved as a
 * variable.
 */
export function hideSecrets({ project, setup }: Pick<Stage08Memory, 'project' | 'setup'>): void {
  const conversation = conversationOf(project.id)
  if (!setup || !conversation.messages.length) return
  const mask = masker(secretsOf(setup))
  conversation.messages = conversation.messages.map(message => ({ ...message, text: mask(message.text) }))
  saveConversation(project.id)
}

/** If the file can't be written, the conversation is kept until the application ends. */
export function saveConversation(projectId: string): void {
  const conversation = conversationOf(projectId)
  conversation.messages = conversation.messages.slice(-MOST_MESSAGES)
  const { messages, undeployed, said } = conversation
  try {
    conversationFile(projectId).write({ messages, undeployed, said })
  } catch (error) {
    console.warn('[plovin] The conversation about the deployment can’t be kept:', error)
  }
}

const randomSuffix = () => Math.random().toString(36).slice(2, 7).padEnd(5, '0')

export const newMessage = (from: DeployChatMessage['from'], text: string): DeployChatMessage => ({
  id: `${Date.now().toString(36)}${randomSuffix()}`,
  at: new Date().toISOString(),
  from,
  text,
})

/** Commits that the user has to allow before they go to the base branch: the agent had read what the product prints. */
export const commitsHeldBack = ({ messages }: Conversation): AgentCommit[] =>
  messages.flatMap(({ change }) => {
    const commit = change?.commit
    return commit?.keptOn && !commit.pushed && !commit.pushError ? commit : []
  })

/**
 * Forgets the changes that the deployment now takes along. A new deployment has all but the commits that are held back. Resume
 * and retry have the changed setup, and no new commit.
 */
export function deploying(projectId: string, mode: DriveMode): void {
  const conversation = conversationOf(projectId)
  if (!conversation.undeployed || mode === 'rollback') return
  const isNew = mode === 'start' || mode === 'phase'
  const sha = isNew ? (commitsHeldBack(conversation).at(-1)?.sha ?? null) : conversation.undeployed.sha
  conversation.undeployed = sha ? { sha, setup: false, rebuild: false } : null
  saveConversation(projectId)
}

export function viewConversation({ project, sideWork }: Stage08Memory): DeployChatView {
  const work = sideWork.get(CHAT)?.work
  if (!work) endInterruptedTurn(project.id)
  const { messages, undeployed, trail } = conversationOf(project.id)
  return { messages, undeployed, working: work ? { ...work, trail } : null }
}
