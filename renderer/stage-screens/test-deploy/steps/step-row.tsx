/** One step, and under it what it printed. What runs or has failed is open by itself, and a failure gets explained. */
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
  /** From 1. */
  number: number
}

export function TestStep({ handle, step, number }: TestStepProps) {
  const { status } = step
  const [opened, setOpened] = useState(false)
  const halted = status === 'running' && handle.state.phase === 'interrupted'
  const running = status === 'running' && !halted
  const toggles = halted || status === 'succeeded'
  return (
    <StepRow
      step={step}
      number={number}
      haltedReason={halted ? 'Stopped when the app quit · Resume runs it again' : undefined}
      since={step.startedAt}
      open={status === 'failed' || running || (opened && toggles)}
      onToggle={toggles ? () => setOpened(!opened) : undefined}
    >
      {status === 'failed' ? (
        <Failure handle={handle} step={step} />
      ) : (
        <StepLog {...logOf(handle, step)} whole={toggles} live={running} />
      )}
    </StepRow>
  )
}

type Failing = Pick<TestStepProps, 'handle' | 'step'>

const logOf = (
  handle: LoadedStage08,
  { key, label, lines, status, startedAt }: DeployStepView,
): Pick<StepLogProps, 'label' | 'lines' | 'load' | 'stamp'> => ({
  label,
  lines,
  load: () => handle.stepLog(key),
  // Another attempt, or its end, has printed more.
  stamp: `${status}:${startedAt}`,
})

/** The answer comes before what speaks for it. What usually is the cause makes room once somebody has looked. */
function Failure({ handle, step }: Failing) {
  const { likelyCauses: causes, key, error, lines } = step
  const { diagnosis } = handle.state
  const isFound = diagnosis?.step === key && diagnosis.status === 'done'
  const [shown, setShown] = useState(false)
  return (
    <>
      {/* The end of the log may tell it already. */}
      {!lines.some(({ text }) => error && text.includes(error)) && <WholeError error={error} />}
      {!isFound && <LikelyCauses causes={causes} />}
      <Diagnosis handle={handle} step={step} />
      <StepLog {...logOf(handle, step)} whole={false} live={false}>
        {isFound && causes.length > 0 && (
          <Button variant="link" aria-expanded={shown} onClick={() => setShown(!shown)}>
            Likely causes ({causes.length})
          </Button>
        )}
      </StepLog>
      {isFound && shown && <LikelyCauses causes={causes} />}
    </>
  )
}
