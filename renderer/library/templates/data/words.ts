/** What is said about the template in the editor. */
import type { Failure } from '../../../../main/core/result'
import type { PipelineTemplate } from '../../../../main/session/records'
import { approvalCount, loopMeta, type TemplateDraft, usageNames } from '../../../projects/template-model'
import { capitalized, counted, formatDate, pad2 } from '../../../ui/format'

export const nameOf = ({ name }: Pick<TemplateDraft, 'name'>) => name.trim() || 'Untitled template'

export const loopOf = ({ kind, loop }: Pick<TemplateDraft, 'kind' | 'loop'>) =>
  kind === 'loop' ? loop : null

/** Who edited it, in one word. */
const shortName = (name: string) => (name.includes('@') ? name.split('@')[0] : name.split(' ')[0])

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
      parts.push(`Edited ${formatDate(base.updatedAt)}${editor ? ` by ${shortName(editor)}` : ''}`)
    }
  }
  return parts.join(' · ')
}

function kindWords(draft: TemplateDraft, base: PipelineTemplate | null, supported: boolean) {
  const loop = draft.kind === 'loop'
  if (!base) return `New ${loop ? 'loop ' : ''}template, not saved yet`
  if (!supported && base.builtIn) return 'Built-in template'
  if (base.status === 'draft') return 'Draft template'
  return loop ? 'Loop template' : 'Template'
}

/** The service names a part by its place in the record. */
export function refusalWords({ message, data }: Failure): string {
  const [first] = (data?.issues ?? []) as { field: string; issue: string }[]
  if (!first) return message
  const [part, at] = first.field.split('.')
  if (part === 'stages') return at ? `Stage ${pad2(Number(at) + 1)}: ${first.issue}` : first.issue
  return part === 'name' || part === 'description' ? `${capitalized(part)}: ${first.issue}` : first.issue
}
