// What stage 01, from the premise to the SPEC, shows of itself, and what its screen sends.

import type { FailureKind } from '../../../../common/runs'
import type { AuthoredView } from '../../../core/bridge/stage-view'
import type { Artifact, Run } from '../../../session/records'

export type Stage01Phase =
  'not_started' | 'answering' | 'brainstorm_review' | 'spec_questions' | 'spec_review' | 'approved'

export type DocumentName = 'brainstorm.md' | 'SPEC.md'

/** The answer to one question of a card; null: skipped. */
export interface AnswerItem {
  id: string
  question: string
  answer: string | null
}

export type EntryDetail =
  | { kind: 'user' | 'assistant' | 'tool'; text: string }
  | {
      kind: 'artifact'
      fileName: string
      version: number
      words: number
      sections: number
      /** Only of a version that was written by hand. */
      by?: 'user'
    }
  | { kind: 'note'; tone: 'info' | 'error'; text: string }
  | { kind: 'answers'; items: AnswerItem[] }

export type ConversationEntry = {
  id: string
  at: string
  runNumber: number
  /** Whose words or changes they are. Missing: nobody has written it down. */
  member?: string
} & EntryDetail

export interface Stage01View extends Omit<AuthoredView, 'projectName'> {
  /** Oldest first. */
  runs: Run[]
  phase: Stage01Phase
  conversation: ConversationEntry[]
  brainstorm: Artifact | null
  spec: Artifact | null
  failure: FailureKind | null
}

/** A document as it is opened for editing; `etag` goes back with the new text. */
export interface EditorDocument {
  file: DocumentName
  content: string
  version: number
  etag: string | null
}
