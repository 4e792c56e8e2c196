/** The steps of a release. Before it, they tell what will happen; afterwards, how each one went and what it has printed. */
import { useState } from 'react'
import type { ReleaseStepView, Stage10View } from '../../../../main/stages/release/records'
import { chipStatus } from '../../../ui/format'
import { List, ListRow, PaneHead, ToolChip } from '../../../ui/kit'
import { useToolsHere } from '../../common'
import { LikelyCauses } from '../../common/deploy/likely-causes'
import { StepLog } from '../../common/deploy/step-log'
import { Reason, StepRow, WholeError } from '../../common/deploy/step-row'
import type { LoadedStage10 } from '../use-stage10'
import { isShowingRelease, nameOf } from '../words'
import styles from './plan.module.css'

interface ReleaseStepsProps {
  handle: LoadedStage10
  nameWidth: number
}

export function ReleaseSteps({ handle, nameWidth }: ReleaseStepsProps) {
  const { steps, deployment, preflight } = handle.state
  const isRelease = isShowingRelease(handle.state)
  const toolsHere = useToolsHere()

  /** A tool with which the pre-flight has failed counts as broken, though it may be connected. */
  function toolStatus(toolId: string) {
    const hasFailed = preflight.some(row => row.toolId === toolId && row.passed === false)
    if (hasFailed) return 'error'
    return chipStatus(toolsHere?.get(toolId === 'github_actions' ? 'github' : toolId)?.status)
  }

  return (
    <section aria-label="What will happen">
      <PaneHead
        title={
          isRelease
            ? `Release ${deployment ? nameOf(handle.state, deployment.version) : ''}`.trim()
            : 'What will happen'
        }
      >
        <span className={styles.note}>{noteOf(handle.state)}</span>
      </PaneHead>
      <List
        aria-label={isRelease ? 'Deployment steps' : 'Deploy plan'}
        inset={24}
        nameWidth={nameWidth}
        className={styles.list}
      >
        {isRelease ? (
          // With another key for each release, none begins with a step that was opened in the last one.
          <Steps key={deployment?.deploymentId} handle={handle} />
        ) : (
          steps.map(({ key, label, detail, tool, toolId }, index) => (
            <ListRow
              key={key}
              number={index + 1}
              name={label}
              detail={detail && <Reason>{detail}</Reason>}
              tool={<ToolChip label={tool} status={toolStatus(toolId)} className={styles.tool} />}
            />
          ))
        )}
      </List>
    </section>
  )
}

function noteOf(state: Stage10View): string {
  const { deployment, stopsFirst } = state
  if (isShowingRelease(state) && deployment?.rollbackOf) {
    return `rollback to ${nameOf(state, deployment.rollbackOf)}`
  }
  return stopsFirst
    ? `${stopsFirst === 'ports' ? 'same ports' : 'same data'} · the live version stops while the new one starts`
    : 'zero downtime · the old version keeps serving until the switch'
}

function Steps({ handle }: { handle: LoadedStage10 }) {
  const { steps, phase, deployment, working } = handle.state
  const isCutOff = phase === 'interrupted' || working?.kind === 'undo'

  /** The step that the user has opened, or "none" once they have closed it. Null: they haven’t touched any. */
  const [chosenStep, setChosenStep] = useState<ReleaseStepView['key'] | 'none' | null>(null)
  // By itself, the step opens that has failed or runs.
  const notableStep =
    steps.find(({ status }) => status === 'failed') ?? steps.find(({ status }) => status === 'running')
  const openStep = chosenStep ?? notableStep?.key

  return steps.map((step, index) => {
    const { key, label, status, detail, error, likelyCauses } = step
    const isHalted = status === 'running' && isCutOff
    return (
      <StepRow
        key={key}
        step={step}
        number={index + 1}
        haltedReason={isHalted ? 'Cut off here' : undefined}
        open={key === openStep}
        onToggle={status === 'pending' ? undefined : () => setChosenStep(key === openStep ? 'none' : key)}
      >
        <WholeError error={error} />
        <LikelyCauses causes={likelyCauses} />
        <StepLog
          label={label}
          load={() => handle.stepLog(key)}
          stamp={[deployment?.deploymentId, status, detail].join()}
          whole
          none="No output was recorded."
          live={status === 'running' && !isHalted}
        />
      </StepRow>
    )
  })
}
