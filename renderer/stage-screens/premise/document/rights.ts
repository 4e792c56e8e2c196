/** What can be done with the documents of stage 01 right now, and why something can’t. */
import type {
  DocumentName,
  Stage01Phase,
  Stage01View,
} from '../../../../main/stages/definition/premise/records'
import type { ChangeRequest } from '../../../library/comments'

const WORKING = 'The agent is working on this stage.'

export const documentOf = (view: Pick<Stage01View, 'brainstorm' | 'spec'>, doc: DocumentName) =>
  doc === 'SPEC.md' ? view.spec : view.brainstorm

/** When each may be edited by hand, and the sentence for every other time. */
const EDITABLE: Record<DocumentName, { phases: Stage01Phase[]; else: string }> = {
  'SPEC.md': {
    phases: ['spec_review', 'approved'],
    else: 'SPEC.md can be edited once it’s ready for review.',
  },
  'brainstorm.md': {
    phases: ['brainstorm_review'],
    else: 'brainstorm.md can be edited while it’s in review.',
  },
}

export function editUnavailable(
  { phase }: Pick<Stage01View, 'phase'>,
  doc: DocumentName,
  busy: boolean,
  mayEdit: boolean,
): string | null {
  if (!mayEdit) {
    return 'Reviewers can comment on the documents; editing them takes a product builder or an admin.'
  }
  if (busy) return WORKING
  return EDITABLE[doc].phases.includes(phase) ? null : EDITABLE[doc].else
}

interface ChangeOperations {
  reply: (text: string) => Promise<boolean>
  requestChanges: (feedback: string) => Promise<boolean>
}

/** Where a comment on the document goes: to the SPEC in a run of its own, to the brainstorm in the one at hand. */
export function changeRequestOf(
  view: Stage01View,
  { reply, requestChanges }: ChangeOperations,
  doc: DocumentName,
  busy: boolean,
): ChangeRequest | null {
  if (!documentOf(view, doc)) return null
  const { projectId, stage, phase, run } = view
  const newest = run?.number ?? null
  if (doc === 'SPEC.md') {
    const later = phase === 'approved' ? 'SPEC.md is approved: edit it to change it.' : null
    const earlier = phase === 'spec_review' ? null : 'Available once SPEC.md is ready for review.'
    return {
      projectId,
      stageNumber: stage.number,
      afterRun: newest,
      send: requestChanges,
      unavailable: busy ? WORKING : (later ?? earlier),
    }
  }
  const outside = phase === 'brainstorm_review' ? null : 'Available while the brainstorm is in review.'
  return {
    projectId,
    stageNumber: stage.number,
    afterRun: newest === null ? null : newest - 1,
    send: reply,
    unavailable: busy ? WORKING : outside,
  }
}

export const emptyText = (doc: DocumentName, agentName: string) =>
  doc === 'SPEC.md'
    ? `SPEC.md appears here once you approve the brainstorm and answer ${agentName}’s questions for the SPEC.`
    : `brainstorm.md appears here once ${agentName} writes it from your answers.`
