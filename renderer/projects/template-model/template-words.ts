/** The short texts of templates and their stages, in lists and in the editor. */
import { makes } from '../../../common/stage-kinds'
import type { GateMode, PipelineTemplate, TemplateLoop, TemplateStage } from '../../../main/session/records'
import { counted, pad2 } from '../../ui/format/numbers'
import { approvalCountOfPhases } from './loop'

/** What happens after a stage with this gate. `index` is the stage's among the `total` stages of its template, from 0. */
export function gateDescription(
  gate: GateMode,
  stage: Pick<TemplateStage, 'kind' | 'artifactName'>,
  index: number,
  total: number,
): string {
  // The index counts from 0 and the shown number from 1, so the next stage is index + 2: index 0
  // of 3 names stage 2. The last stage, index 2 of 3, has no next one, and both branches below
  // then speak of the pipeline's end.
  const nextStage = index < total - 1 ? `stage ${pad2(index + 2)}` : null
  if (gate === 'approval') {
    const nextEvent = nextStage ? `${nextStage} starts` : 'the pipeline completes'
    return `Stop and wait for a reviewer before ${nextEvent}.`
  }
  if (gate === 'auto') {
    const nextStep = nextStage ? `Start ${nextStage}` : 'Complete the pipeline'
    // A name made only of blanks counts as none, which would otherwise leave a gap in the
    // sentence.
    const output = stage.artifactName.trim()
    return output ? `${nextStep} as soon as ${output} exists.` : `${nextStep} as soon as this stage finishes.`
  }
  return makes(stage.kind, 'findings')
    ? 'Continue when tests pass. Stop and notify when they fail.'
    : 'Continue when the stage succeeds. Stop and notify when it fails.'
}

export const approvalCount = (stages: readonly TemplateStage[]) =>
  stages.filter(({ gate }) => gate === 'approval').length

/** "10 stages · 8 gates" */
export function stageSummary(stages: readonly TemplateStage[], loop: TemplateLoop | null = null): string {
  // In a loop the phases decide which approvals count, so the plain count over the stages is used
  // only without one.
  const gates = loop ? approvalCountOfPhases(stages, loop) : approvalCount(stages)
  return `${counted(stages.length, 'stage')} · ${counted(gates, 'gate')}`
}

type TemplateUsage = Partial<Pick<PipelineTemplate, 'usage'>>

const usedBy = (count: number) => (count ? `Used by ${counted(count, 'project')}` : 'Not used yet')

export const usageSummary = ({ usage }: TemplateUsage) => usedBy(usage?.projectCount ?? 0)

const MOST_NAMES = 3

/** "Used by Alpha, Beta, Gamma and 2 more" */
export function usageNames({ usage }: TemplateUsage): string {
  const names = usage?.projects.map(({ name }) => name) ?? []
  // The larger number wins, so the rest below can't become negative when the list is longer than
  // the stored count.
  const count = Math.max(usage?.projectCount ?? 0, names.length)
  if (!names.length) return usedBy(count)

  const firstNames = names.slice(0, MOST_NAMES)
  // Counted from the total, not from the listed names: a count of 5 with 4 names shows three names
  // "and 2 more".
  const hiddenCount = count - firstNames.length
  const text = `Used by ${firstNames.join(', ')}`
  return hiddenCount ? `${text} and ${hiddenCount} more` : text
}
