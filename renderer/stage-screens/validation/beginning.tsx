/** In the place of results while there are none: what a validation does, and the button that runs it. */
import { Globe, Lock, Play, ShieldCheck } from 'lucide-react'
import { useNavigate } from 'react-router'
import { policyLine } from '../../../main/core/bridge/testing-policy'
import { pad2 } from '../../ui/format'
import { Button } from '../../ui/kit'
import { StageActionsGuard } from '../../ui/session'
import { OnlineButton, OpenStage, PlannedWork } from '../common'
import styles from './stage09-screen.module.css'
import type { LoadedStage09 } from './use-stage09'
import { canStart09 } from './words'

export function ValidationEmpty({ handle }: { handle: LoadedStage09 }) {
  const navigate = useNavigate()
  const { phase, upstream, agent, featuresDoc, target, testing, elsewhere } = handle.state
  const where = target.host ?? 'the test URL'
  const frame = {
    label: 'Validation',
    width: 680,
    rowsLabel: 'Steps of a validation',
    rows: [
      { name: 'Plan the scenarios', detail: `From ${featuresDoc} and the code`, state: agent.product },
      {
        name: 'Run them in a browser',
        detail: `As a visitor, or signed in, on ${where}`,
        state: 'Playwright',
      },
      { name: 'Check every requirement', detail: 'Against what the browser saw', state: agent.product },
      { name: 'Write Validation-report.md', detail: 'With a screenshot of each scenario', state: 'Plovin' },
    ].map((row, index) => ({ ...row, number: index + 1 })),
  }
  const before = upstream && <OpenStage number={upstream.number} />
  if (phase === 'locked') {
    return (
      <PlannedWork
        {...frame}
        icon={Lock}
        title="Validation waits for the test deployment"
        description={
          upstream
            ? `Approve stage ${pad2(upstream.number)} — ${upstream.name}: the scenarios run against what it deployed.`
            : 'The earlier stage must be approved first.'
        }
      >
        {before}
      </PlannedWork>
    )
  }
  if (phase === 'no_target') {
    const isDeployed = upstream?.kind === 'deploy_test'
    return (
      <PlannedWork
        {...frame}
        icon={Globe}
        title="No live test environment"
        description={
          isDeployed
            ? `The scenarios run against the test URL that stage ${pad2(upstream.number)} deploys. Deploy to test, then run the validation.`
            : 'The scenarios run against a test deployment, and no stage before this one makes any: switch the project to a template that does.'
        }
      >
        {isDeployed ? (
          before
        ) : (
          <Button variant="primary" onClick={() => navigate('/pipeline')}>
            Open pipeline
          </Button>
        )}
      </PlannedWork>
    )
  }
  return (
    <PlannedWork
      {...frame}
      icon={ShieldCheck}
      title="Validate the test environment"
      description={`${agent.product} plans scenarios from ${featuresDoc}, Playwright runs them against ${where}, and every requirement is checked against the results.`}
    >
      {!elsewhere && (
        <>
          <StageActionsGuard>
            <OnlineButton
              variant="primary"
              icon={Play}
              disabled={handle.isUnavailable || !canStart09(handle.state)}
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
