/** The steps of a release: first what they will do, then how each one stands and what it has printed. */
import { useState } from 'react'
import type { ReleaseStepView, Stage10View } from '../../../../main/stages/release/records'
import { chipStatus } from '../../../ui/format'
import { List, ListRow, PaneHead, ToolChip } from '../../../ui/kit'
import { useHere } from '../../common'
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
  const here = useHere()
  /** What the pre-flight has found out counts more than what the workspace knows. */
  const statusOf = (toolId: string) =>
    preflight.some(row => row.toolId === toolId && row.passed === false)
      ? 'error'
      : chipStatus(here?.get(toolId === 'github_actions' ? 'github' : toolId)?.status)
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
          // Another release begins with nothing opened.
          <Steps key={deployment?.deploymentId} handle={handle} />
        ) : (
          steps.map(({ key, label, detail, tool, toolId }, index) => (
            <ListRow
              key={key}
              number={index + 1}
              name={label}
              detail={detail && <Reason>{detail}</Reason>}
              tool={<ToolChip label={tool} status={statusOf(toolId)} className={styles.tool} />}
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
  /** The step that the user has opened, or "none" once they have closed one. */
  const [chosen, setChosen] = useState<ReleaseStepView['key'] | 'none' | null>(null)
  const own = ['failed', 'running'].map(status => steps.find(step => step.status === status)).find(Boolean)
  const open = chosen ?? own?.key
  return steps.map((step, index) => {
    const { key, label, status, detail, error, likelyCauses } = step
    const isHalted = status === 'running' && isCutOff
    return (
      <StepRow
        key={key}
        step={step}
        number={index + 1}
        haltedReason={isHalted ? 'Cut off here' : undefined}
        open={key === open}
        onToggle={status === 'pending' ? undefined : () => setChosen(key === open ? 'none' : key)}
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
