// The records of stage 01: the conversation, what its screen is shown, and what that sends.

import type { AuthoredView } from '../../../core/bridge/stage-view'
import type { Artifact, Run } from '../../../session/records'

export type Stage01Phase =
  'not_started' | 'answering' | 'brainstorm_review' | 'spec_questions' | 'spec_review' | 'approved'

export type DocumentName = 'brainstorm.md' | 'SPEC.md'

/** One question of the agent, with the user's answer. */
export interface AnswerItem {
  id: string
  question: string
  /** Null: the user has skipped the question. */
  answer: string | null
}

/** What an entry of the conversation shows. */
export type EntryDetail =
  | { kind: 'user' | 'assistant' | 'tool'; text: string }
  | {
      kind: 'artifact'
      fileName: string
      version: number
      words: number
      sections: number
      /** Set when the user has written the version by hand. */
      by?: 'user'
    }
  | { kind: 'note'; tone: 'info' | 'error'; text: string }
  | { kind: 'answers'; items: AnswerItem[] }

export type ConversationEntry = {
  id: string
  at: string
  runNumber: number
  /** The member whose words or changes they are. Undefined: they are the agent's. */
  member?: string
  /** Nobody has written it: it is what the imported repository says of itself. */
  isRepositorys?: true
} & EntryDetail

export interface Stage01View extends Omit<AuthoredView, 'projectName'> {
  /** Oldest first. */
  runs: Run[]
  phase: Stage01Phase
  conversation: ConversationEntry[]
  brainstorm: Artifact | null
  spec: Artifact | null
}

/** A document that was opened for editing. */
export interface EditorDocument {
  file: DocumentName
  content: string
  version: number
  /** Goes back with the new text, so that it replaces no version that the user hasn't seen. */
  etag: string | null
}
