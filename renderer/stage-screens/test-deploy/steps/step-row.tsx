/** One step of the deployment, with its log. While it runs it is always open, and after a failure too, with the likely causes. */
import { useState } from 'react'
import type { DeployStepView } from '../../../../main/stages/test-deploy/records'
import { Button } from '../../../ui/kit'
import { LikelyCauses } from '../../common/deploy/likely-causes'
import { StepLog, type StepLogProps } from '../../common/deploy/step-log'
import { StepRow, WholeError } from '../../common/deploy/step-row'
import { Diagnosis } from '../diagnosis/diagnosis'
import type { LoadedStage08 } from '../use-stage08'

interface TestStepProps {
  handle: LoadedStage08
  step: DeployStepView
  /** The first step has 1. */
  number: number
}

export function TestStep({ handle, step, number }: TestStepProps) {
  const { status } = step
  const [wasOpened, setWasOpened] = useState(false)
  const isHalted = status === 'running' && handle.state.phase === 'interrupted'
  const isRunning = status === 'running' && !isHalted
  const canToggle = isHalted || status === 'succeeded'
  return (
    <StepRow
      step={step}
      number={number}
      haltedReason={isHalted ? 'Stopped when the app quit · Resume runs it again' : undefined}
      since={step.startedAt}
      open={status === 'failed' || isRunning || (wasOpened && canToggle)}
      onToggle={canToggle ? () => setWasOpened(!wasOpened) : undefined}
    >
      {status === 'failed' ? (
        <Failure handle={handle} step={step} />
      ) : (
        <StepLog {...logOf(handle, step)} whole={canToggle} live={isRunning} />
      )}
    </StepRow>
  )
}

/** What the log of a step needs to know of it. */
const logOf = (
  handle: LoadedStage08,
  { key, label, lines, status, startedAt }: DeployStepView,
): Pick<StepLogProps, 'label' | 'lines' | 'load' | 'stamp'> => ({
  label,
  lines,
  load: () => handle.stepLog(key),
  // When another attempt begins, or one ends, there is more to read.
  stamp: `${status}:${startedAt}`,
})

/**
 * Why the step has failed. The usual causes of such a failure stand first. Once an agent has found the actual one, they only open on
 * request, under the log.
 */
function Failure({ handle, step }: Pick<TestStepProps, 'handle' | 'step'>) {
  const { likelyCauses: causes, key, error, lines } = step
  const { diagnosis } = handle.state
  const isDiagnosed = diagnosis?.step === key && diagnosis.status === 'done'
  const [areCausesOpen, setCausesOpen] = useState(false)
  const isErrorInLog = lines.some(({ text }) => error && text.includes(error))
  return (
    <>
      {!isErrorInLog && <WholeError error={error} />}
      {!isDiagnosed && <LikelyCauses causes={causes} />}
      <Diagnosis handle={handle} step={step} />
      <StepLog {...logOf(handle, step)} whole={false} live={false}>
        {isDiagnosed && causes.length > 0 && (
          <Button variant="link" aria-expanded={areCausesOpen} onClick={() => setCausesOpen(!areCausesOpen)}>
            Likely causes ({causes.length})
          </Button>
        )}
      </StepLog>
      {isDiagnosed && areCausesOpen && <LikelyCauses causes={causes} />}
    </>
  )
}
