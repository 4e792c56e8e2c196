/** The texts about the template in the editor. */
import type { Failure } from '../../../../main/core/result'
import type { PipelineTemplate } from '../../../../main/session/records'
import { approvalCount, loopMeta, type TemplateDraft, usageNames } from '../../../projects/template-model'
import { capitalized, counted, formatDate, pad2 } from '../../../ui/format'

export const nameOf = ({ name }: Pick<TemplateDraft, 'name'>) => name.trim() || 'Untitled template'

export const loopOf = ({ kind, loop }: Pick<TemplateDraft, 'kind' | 'loop'>) =>
  kind === 'loop' ? loop : null

/** "Ines Moreau" → "Ines", and "ines@example.com" → "ines" */
const shortName = (name: string) => (name.includes('@') ? name.split('@')[0] : name.split(' ')[0])

/**
 * "Template · 10 stages · 8 approval gates · Used by Alpha · Edited Mar 3 by Ines". `base` is the template as it is stored, or null for
 * one that was never saved. `supported` tells whether the service stores templates at all, and `editor` who has saved this one last.
 */
export function metaLine(
  draft: TemplateDraft,
  base: PipelineTemplate | null,
  supported: boolean,
  editor: string | null,
): string {
  const loop = loopOf(draft)
  const gates = counted(approvalCount(draft.stages), 'approval gate')
  const parts = [
    kindWords(draft, base, supported),
    ...(loop ? loopMeta(draft.stages, loop) : [counted(draft.stages.length, 'stage'), gates]),
  ]
  if (base && supported) {
    parts.push(usageNames(base))
    if (base.updatedAt) {
      const edited = `Edited ${formatDate(base.updatedAt)}`
      parts.push(editor ? `${edited} by ${shortName(editor)}` : edited)
    }
  }
  return parts.join(' · ')
}

function kindWords(draft: TemplateDraft, base: PipelineTemplate | null, supported: boolean) {
  const isLoop = draft.kind === 'loop'
  if (!base) return isLoop ? 'New loop template, not saved yet' : 'New template, not saved yet'
  if (!supported && base.builtIn) return 'Built-in template'
  if (base.status === 'draft') return 'Draft template'
  return isLoop ? 'Loop template' : 'Template'
}

/** Why the service refused the template. It names what is wrong by its path: "stages.3.name" is that of stage 04. */
export function refusalWords({ message, data }: Failure): string {
  const [firstIssue] = (data?.issues ?? []) as { field: string; issue: string }[]
  if (!firstIssue) return message

  const { field, issue } = firstIssue
  const [part, index] = field.split('.')
  if (part === 'stages' && index) return `Stage ${pad2(Number(index) + 1)}: ${issue}`
  return part === 'name' || part === 'description' ? `${capitalized(part)}: ${issue}` : issue
}
