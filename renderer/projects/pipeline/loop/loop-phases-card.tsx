/** The loop’s phases and how each is doing, and the template that they come from. */
import type { Project, ProjectLoop, Stage } from '../../../../main/session/records'
import { counted, pad2 } from '../../../ui/format'
import { Card, CardTitle, StatusDot } from '../../../ui/kit'
import { RepositoryAddress } from '../../repository-address'
import { ChangePipeline } from '../rail/project-card'
import { MAINTAIN_NAME, nextIteration, phaseProgress, stageSpan } from './loop'
import styles from './loop-cards.module.css'

interface LoopPhasesCardProps {
  project: Project & { loop: ProjectLoop }
  /** Sorted by number. */
  stages: readonly Stage[]
  /**
   * Left out, the footer with the template's name and the button to change it isn't drawn.
   */
  onChangePipeline?: () => void
  /** Has to load the project again. */
  onChanged: () => void
}

/**
 * Lists the loop's own phases in their stored order, then the closing phase, which isn't among
 * `phases` and is therefore added by hand, both as a row and as the `+ 1` in the count. Three
 * phases are announced as four.
 */
export function LoopPhasesCard({ project, stages, onChangePipeline, onChanged }: LoopPhasesCardProps) {
  const { phases, carryOver, firstIterationStages } = project.loop
  // An empty list leaves out the "First iteration only" row, as happens when nothing is carried
  // over. `toSorted` copies, so the project's own array keeps its order, and the comparison by
  // number puts 2 before 10, which a plain sort would not.
  const firstOnlyNumbers = carryOver === 'none' ? [] : firstIterationStages.toSorted((a, b) => a - b)
  return (
    <Card role="group" aria-label="Loop phases">
      <CardTitle
        aside={
          <span className={styles.counts}>
            {counted(phases.length + 1, 'phase')} · {counted(stages.length, 'stage')}
          </span>
        }
      >
        Loop phases
      </CardTitle>
      <ul>
        {phases.map(phase => {
          // `total` counts the phase's stages that are found in `stages`, while the span beside it
          // comes from the phase's own numbers. A phase of 5, 6 and 7 in a project without stage 7
          // shows "05 – 07" but a total of 2.
          const { done, total, tone } = phaseProgress(phase, stages)
          return (
            <li key={phase.id} className={styles.phase}>
              <StatusDot tone={tone} title={`${done} of ${counted(total, 'stage')} done`}>
                {phase.name}
              </StatusDot>
              <span className={styles.span}>{stageSpan(phase.stages)}</span>
            </li>
          )
        })}
        <li className={styles.phase}>
          <StatusDot tone="neutral">{MAINTAIN_NAME}</StatusDot>
          <span className={styles.span}>feeds iteration {nextIteration(project)}</span>
        </li>
        {firstOnlyNumbers.length > 0 && (
          <li
            title="Approved in the first iteration and kept approved in the later ones"
            className={styles.phase}
          >
            <span className={styles.quiet}>First iteration only</span>
            <span className={styles.span}>{firstOnlyNumbers.map(pad2).join(' · ')}</span>
          </li>
        )}
      </ul>
      <RepositoryAddress variant="link" projectId={project.id} onMoved={onChanged}>
        Change repository address
      </RepositoryAddress>
      {onChangePipeline && (
        <footer className={styles.template}>
          <span title={project.templateName ?? undefined} className={styles.cut}>
            {templateLabel(project)}
          </span>
          <ChangePipeline onClick={onChangePipeline} />
        </footer>
      )}
    </Card>
  )
}

/** "Release loop v2" */
export function templateLabel({ templateName, templateVersion }: Project): string {
  // Without a name, the version isn't shown either.
  if (!templateName) return 'Custom template'
  return templateVersion ? `${templateName} v${templateVersion}` : templateName
}
