/** Stands in the place of results while there are none: what a validation does, and the button that runs it. */
import { Globe, Lock, Play, ShieldCheck } from 'lucide-react'
import { useNavigate } from 'react-router'
import { policyLine } from '../../../main/core/bridge/testing-policy'
import type { Stage09View } from '../../../main/stages/validation/records'
import { pad2 } from '../../ui/format'
import { Button } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { OnlineButton, OpenStage, PlannedWork } from '../common'
import styles from './stage09-screen.module.css'
import type { LoadedStage09 } from './use-stage09'
import { canStart09 } from './words'

interface ValidationEmptyProps {
  handle: LoadedStage09
}

/**
 * Only two phases have a page of their own; every other one falls through to the first run. The
 * caller therefore has to render this only while there are no results, because the phase isn't
 * checked against that here.
 */
export function ValidationEmpty({ handle }: ValidationEmptyProps) {
  switch (handle.state.phase) {
    case 'locked':
      return <WaitsForDeployment state={handle.state} />
    case 'no_target':
      return <NoTestEnvironment state={handle.state} />
    default:
      return <FirstRun handle={handle} />
  }
}

/**
 * The fallback is worded to fit in the middle of a sentence, as in “signed in, on the test URL”,
 * since the host is put into running text.
 */
const hostOf = ({ target }: Stage09View) => target.host ?? 'the test URL'

/** What the page says of a validation in any case: its steps. */
function plannedWorkOf(state: Stage09View) {
  // All three pages spread this result into `PlannedWork`, so the steps look the same whether the
  // validation is locked, has no target or can begin. Each page adds only its icon, title,
  // description and children.
  const { agent, featuresDoc } = state
  // `state` holds no progress here: it names who does the step, which is the coding agent,
  // Playwright or Plovin.
  const steps = [
    { name: 'Plan the scenarios', detail: `From ${featuresDoc} and the code`, state: agent.product },
    {
      name: 'Run them in a browser',
      detail: `As a visitor, or signed in, on ${hostOf(state)}`,
      state: 'Playwright',
    },
    { name: 'Check every requirement', detail: 'Against what the browser saw', state: agent.product },
    { name: 'Write Validation-report.md', detail: 'With a screenshot of each scenario', state: 'Plovin' },
  ]
  // The numbers come from the order of the list, 1 to 4, so a step that is added or moved is
  // renumbered by itself.
  return {
    label: 'Validation',
    width: 680,
    rowsLabel: 'Steps of a validation',
    rows: steps.map((step, index) => ({ ...step, number: index + 1 })),
  }
}

/** The stage before this one isn't approved yet. */
function WaitsForDeployment({ state }: { state: Stage09View }) {
  // May be missing. Then the description stays general, and there is no button, as there would be
  // no stage to open.
  const { upstream } = state
  return (
    <PlannedWork
      {...plannedWorkOf(state)}
      icon={Lock}
      title="Validation waits for the test deployment"
      description={
        upstream
          ? `Approve stage ${pad2(upstream.number)} — ${upstream.name}: the scenarios run against what it deployed.`
          : 'The earlier stage must be approved first.'
      }
    >
      {upstream && <OpenStage number={upstream.number} />}
    </PlannedWork>
  )
}

/** Nothing is deployed that the scenarios could run against, or the pipeline has no stage that deploys it. */
function NoTestEnvironment({ state }: { state: Stage09View }) {
  const navigate = useNavigate()
  // The stage before this one counts only if it is of the kind that deploys to test. With any
  // other kind, or with none, sending the user there wouldn't bring a test URL, so the page leads
  // to the pipeline instead.
  const deployStage = state.upstream?.kind === 'deploy_test' ? state.upstream : null
  return (
    <PlannedWork
      {...plannedWorkOf(state)}
      icon={Globe}
      title="No live test environment"
      description={
        deployStage
          ? `The scenarios run against the test URL that stage ${pad2(deployStage.number)} deploys. Deploy to test, then run the validation.`
          : 'The scenarios run against a test deployment, and no stage before this one makes any: switch the project to a template that does.'
      }
    >
      {deployStage ? (
        <OpenStage number={deployStage.number} />
      ) : (
        <Button variant="primary" onClick={() => navigate('/pipeline')}>
          Open pipeline
        </Button>
      )}
    </PlannedWork>
  )
}

/**
 * While the validation runs elsewhere, both the button and the line on the test policy disappear,
 * but the planned steps stay. Otherwise the button is shown and merely disabled when the handle is
 * unavailable or `canStart09` refuses. It calls the same `start` as the rerun in the top bar.
 */
function FirstRun({ handle }: ValidationEmptyProps) {
  const { state } = handle
  // `testing` is what `policyLine` turns into the sentence under the button, so the user sees
  // which settings apply before the first run.
  const { agent, featuresDoc, testing, elsewhere } = state
  return (
    <PlannedWork
      {...plannedWorkOf(state)}
      icon={ShieldCheck}
      title="Validate the test environment"
      description={`${agent.product} plans scenarios from ${featuresDoc}, Playwright runs them against ${hostOf(state)}, and every requirement is checked against the results.`}
    >
      {!elsewhere && (
        <>
          <StageActionsGuard>
            <OnlineButton
              variant="primary"
              icon={Play}
              disabled={handle.isUnavailable || !canStart09(state)}
              onClick={handle.start}
            >
              Run validation
            </OnlineButton>
          </StageActionsGuard>
          <p title="Test settings (top bar): this project, this computer" className={styles.policy}>
            {policyLine(testing)}
          </p>
        </>
      )}
    </PlannedWork>
  )
}
