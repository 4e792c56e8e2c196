/** What can be done with the documents of stage 01 right now, and why something can’t. */
import type {
  DocumentName,
  Stage01Phase,
  Stage01View,
} from '../../../../main/stages/definition/premise/records'
import type { ChangeRequest } from '../../../library/comments'

const AGENT_AT_WORK = 'The agent is working on this stage.'

export const documentOf = (view: Pick<Stage01View, 'brainstorm' | 'spec'>, doc: DocumentName) =>
  doc === 'SPEC.md' ? view.spec : view.brainstorm

/** The phases in which each document may be edited by hand, and what to say in all others. */
const EDITABLE: Record<DocumentName, { phases: Stage01Phase[]; otherwise: string }> = {
  'SPEC.md': {
    phases: ['spec_review', 'approved'],
    otherwise: 'SPEC.md can be edited once it’s ready for review.',
  },
  'brainstorm.md': {
    phases: ['brainstorm_review'],
    otherwise: 'brainstorm.md can be edited while it’s in review.',
  },
}

/** Why the document can’t be edited by hand now. Null: it can. */
export function editUnavailable(
  { phase }: Pick<Stage01View, 'phase'>,
  doc: DocumentName,
  busy: boolean,
  mayEdit: boolean,
): string | null {
  if (!mayEdit) {
    return 'Reviewers can comment on the documents; editing them takes a product builder or an admin.'
  }
  if (busy) return AGENT_AT_WORK
  return EDITABLE[doc].phases.includes(phase) ? null : EDITABLE[doc].otherwise
}

interface ChangeOperations {
  reply: (text: string) => Promise<boolean>
  requestChanges: (feedback: string) => Promise<boolean>
}

/**
 * How comments on the document are sent to the agent as a request for changes. Changes to the SPEC begin a run of their
 * own, while those to the brainstorm belong to the current run. Null: there is no document yet.
 */
export function changeRequestOf(
  view: Stage01View,
  { reply, requestChanges }: ChangeOperations,
  doc: DocumentName,
  busy: boolean,
): ChangeRequest | null {
  if (!documentOf(view, doc)) return null
  const { projectId, stage, phase, run } = view
  const newestRun = run?.number ?? null

  function unavailable(): string | null {
    if (busy) return AGENT_AT_WORK
    if (doc === 'brainstorm.md') {
      return phase === 'brainstorm_review' ? null : 'Available while the brainstorm is in review.'
    }
    if (phase === 'approved') return 'SPEC.md is approved: edit it to change it.'
    return phase === 'spec_review' ? null : 'Available once SPEC.md is ready for review.'
  }

  if (doc === 'SPEC.md') {
    return {
      projectId,
      stageNumber: stage.number,
      afterRun: newestRun,
      send: requestChanges,
      unavailable: unavailable(),
    }
  }
  return {
    projectId,
    stageNumber: stage.number,
    afterRun: newestRun === null ? null : newestRun - 1,
    send: reply,
    unavailable: unavailable(),
  }
}

export const emptyText = (doc: DocumentName, agentName: string) =>
  doc === 'SPEC.md'
    ? `SPEC.md appears here once you approve the brainstorm and answer ${agentName}’s questions for the SPEC.`
    : `brainstorm.md appears here once ${agentName} writes it from your answers.`
