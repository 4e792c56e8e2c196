// What stage 01, from the premise to the SPEC, shows of itself, and what its screen sends.

import type { FailureKind } from '../../../../common/runs'
import type { StageView } from '../../../core/bridge/stage-view'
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

export type ConversationEntry = { id: string; at: string; runNumber: number } & EntryDetail

export interface Stage01View extends StageView {
  runCount: number
  /** Oldest first. */
  runs: Run[]
  phase: Stage01Phase
  conversation: ConversationEntry[]
  /** As people read it: "~/Plovin/shop" */
  checkout: string | null
  /** "owner/name" */
  repository: string | null
  brainstorm: Artifact | null
  spec: Artifact | null
  /** The model of the agent's last session, as people are shown it. */
  model: string | null
  /** In US dollars, of the newest run. */
  costUsd: number
  error: string | null
  failure: FailureKind | null
  /** "owner/name" of a repository that GitHub doesn't have. */
  missingRepository: string | null
}

/** A document as it is opened for editing; `etag` goes back with the new text. */
export interface EditorDocument {
  file: DocumentName
  content: string
  version: number
  etag: string | null
}
