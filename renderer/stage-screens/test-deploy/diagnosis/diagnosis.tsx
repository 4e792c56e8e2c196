/** Under a failed step: an agent can look for the cause and suggest fixes. It changes nothing by itself. */
import { ChevronDown, ChevronRight, RotateCcw, Square, WandSparkles } from 'lucide-react'
import { useState } from 'react'
import type { AgentEngine } from '../../../../main/core/bridge/agent-labels'
import type {
  DeployStepView,
  Diagnosis as DiagnosisRecord,
} from '../../../../main/stages/test-deploy/records'
import { duration, formatPartCost } from '../../../ui/format'
import { Button, cx, Icon, InlineAlert, Loading, Pill, Terminal, TerminalLine } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { Elapsed, modelName, STAGE_AGENTS, useStageAgent } from '../../common'
import { hasToWait } from '../actions'
import type { LoadedStage08 } from '../use-stage08'
import { leadingAction } from '../words'
import styles from './diagnosis.module.css'
import { Fixes } from './fixes'

/** The tone in which the agent’s confidence is shown. */
const CONFIDENCE = { high: 'success', medium: 'warning', low: 'neutral' } as const

const TITLE: Record<Exclude<DiagnosisRecord['status'], 'running'>, string> = {
  done: 'Agent diagnosis',
  stopped: 'Investigation stopped',
  failed: 'The investigation didn’t finish',
}

interface DiagnosisProps {
  handle: LoadedStage08
  step: DeployStepView
}

export function Diagnosis({ handle, step }: DiagnosisProps) {
  const { diagnosis } = handle.state
  if (diagnosis?.step !== step.key) return <Offer handle={handle} />
  return <Investigation handle={handle} diagnosis={diagnosis} />
}

/** While an agent or a deployment is at work, no agent can be asked. */
const isBusy = (handle: LoadedStage08) => hasToWait(handle) || handle.state.working !== null

/** Nobody has looked for the cause of this failure yet. */
function Offer({ handle }: { handle: LoadedStage08 }) {
  const { product } = useStageAgent()
  return (
    <div className={styles.offer}>
      <StageActionsGuard allow="canDeploy">
        <Button
          size="sm"
          variant={leadingAction(handle.state) === 'agent' ? 'primary' : 'secondary'}
          icon={WandSparkles}
          disabled={isBusy(handle)}
          onClick={handle.diagnose}
        >
          Agent fix this
        </Button>
      </StageActionsGuard>
      <p className={styles.hint}>
        {product} reads the whole log, the setup and the test host’s state, investigates the deployed code and
        suggests fixes. It changes nothing.
      </p>
    </div>
  )
}

interface InvestigationProps {
  handle: LoadedStage08
  diagnosis: DiagnosisRecord
}

function Investigation({ handle, diagnosis }: InvestigationProps) {
  const stageAgent = useStageAgent()
  // The agent that was asked then needn't be the one that the stage has now.
  const { product } = STAGE_AGENTS[diagnosis.agent as AgentEngine] ?? stageAgent
  const { status, confidence } = diagnosis
  const isRunning = status === 'running'
  const facts = factsOf(diagnosis).join(' · ')
  return (
    <section aria-label="Agent diagnosis" className={styles.diagnosis}>
      <header className={styles.head}>
        {isRunning ? (
          <Loading>{product} is investigating…</Loading>
        ) : (
          <>
            <Icon icon={WandSparkles} className={cx(styles.wand, status === 'done' && styles.done)} />
            <h4 className={styles.title}>{TITLE[status]}</h4>
          </>
        )}
        {confidence && <Pill tone={CONFIDENCE[confidence]}>{confidence} confidence</Pill>}
        <span title={isRunning ? undefined : facts} className={styles.facts}>
          {isRunning ? <Elapsed since={diagnosis.startedAt} /> : facts}
        </span>
        <StageActionsGuard allow="canDeploy">
          <InvestigationButton handle={handle} diagnosis={diagnosis} />
        </StageActionsGuard>
      </header>
      {isRunning && <Progress diagnosis={diagnosis} />}
      {status === 'done' && <Result handle={handle} diagnosis={diagnosis} />}
      {(status === 'failed' || status === 'stopped') && <NoResult diagnosis={diagnosis} />}
    </section>
  )
}

/** Stops the investigation, or begins another one. */
function InvestigationButton({ handle, diagnosis }: InvestigationProps) {
  const { status, activity } = diagnosis
  if (status !== 'running') {
    return (
      <Button size="sm" variant="ghost" icon={RotateCcw} disabled={isBusy(handle)} onClick={handle.diagnose}>
        {status === 'done' ? 'Investigate again' : 'Try again'}
      </Button>
    )
  }
  // An investigation that belongs to an automatic fix is stopped with the whole fix, under the steps.
  if (handle.state.autoFix.active) return null
  return (
    <Button
      size="sm"
      icon={Square}
      disabled={handle.isUnavailable || activity === 'Stopping…'}
      onClick={handle.stopDiagnosis}
    >
      Stop
    </Button>
  )
}

/** The model, what it has cost, and how long it took. */
function factsOf({ model, costUsd, startedAt, finishedAt }: DiagnosisRecord): string[] {
  return [
    model && modelName(model),
    formatPartCost(costUsd),
    finishedAt && duration(Date.parse(finishedAt) - Date.parse(startedAt)),
  ].filter(fact => !!fact) as string[]
}

const Progress = ({ diagnosis: { activity, trail } }: Pick<InvestigationProps, 'diagnosis'>) => (
  <>
    <p role="status" title={activity ?? undefined} className={styles.activity}>
      {activity || 'Investigating…'}
    </p>
    {trail.length > 0 && (
      <Terminal label="What the agent does">
        {trail.map((line, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines may be alike
          <TerminalLine key={index} title={line} className={styles.line}>
            {line}
          </TerminalLine>
        ))}
      </Terminal>
    )}
  </>
)

function Result({ handle, diagnosis }: InvestigationProps) {
  const { summary, rootCause, evidence, fixes } = diagnosis
  const needsCommit = fixes.some(({ where }) => where === 'code')
  const hasReasons = rootCause || evidence.length > 0
  return (
    <>
      {summary && <p className={styles.summary}>{summary}</p>}
      <Fixes
        // Another investigation has fixes of its own, so nothing of the earlier ones stays open.
        key={diagnosis.startedAt}
        handle={handle}
        fixes={fixes}
        reasons={hasReasons && <Reasons diagnosis={diagnosis} />}
      />
      {/* Once the agent has changed something, “nothing was changed” isn't true any more. */}
      {!handle.state.agent.undeployed && (
        <>
          <p className={styles.hint}>
            Nothing was changed. Apply the fixes, then retry from the failed step
            {needsCommit && ' (a code fix needs a new commit and a new deployment)'}.
          </p>
          {needsCommit && <ChangeCode handle={handle} />}
        </>
      )}
    </>
  )
}

const Reasons = ({ diagnosis: { rootCause, evidence } }: Pick<InvestigationProps, 'diagnosis'>) => (
  <div className={styles.reasons}>
    {rootCause && (
      <p>
        <strong>Root cause:</strong> {rootCause}
      </p>
    )}
    {evidence.length > 0 && (
      <div>
        <h4 className={styles.label}>Evidence</h4>
        <ul className={styles.evidence}>
          {evidence.map(text => (
            <li key={text}>{text}</li>
          ))}
        </ul>
      </div>
    )}
  </div>
)

/**
 * Has the agent make the changes to the code that it has suggested. The conversation beside the steps shows its progress, and has the
 * button that deploys the changes.
 */
function ChangeCode({ handle }: { handle: LoadedStage08 }) {
  const { product } = useStageAgent()
  const [error, setError] = useState<string | null>(null)

  async function askForChanges() {
    const refusal = await handle.agentMend('Make the changes to the code that the diagnosis suggests.')
    setError(refusal?.message ?? null)
  }

  return (
    <div className={styles.offer}>
      <StageActionsGuard allow="canDeploy">
        <Button
          size="sm"
          variant={leadingAction(handle.state) === 'change' ? 'primary' : 'secondary'}
          icon={WandSparkles}
          disabled={isBusy(handle)}
          onClick={askForChanges}
        >
          Let {product} change it
        </Button>
      </StageActionsGuard>
      {error && (
        <p role="alert" className={styles.hint}>
          {error}
        </p>
      )}
    </div>
  )
}

/** Why the investigation has ended without a result, and the agent's answer if it couldn't be understood. */
function NoResult({ diagnosis: { error, raw } }: Pick<InvestigationProps, 'diagnosis'>) {
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      {error && <InlineAlert tone="danger">{error}</InlineAlert>}
      {raw && (
        <>
          <Button
            variant="link"
            icon={isOpen ? ChevronDown : ChevronRight}
            aria-expanded={isOpen}
            className={styles.answer}
            onClick={() => setOpen(!isOpen)}
          >
            The agent’s answer
          </Button>
          {isOpen && (
            <Terminal label="The agent’s answer" className={styles.raw}>
              <TerminalLine>{raw}</TerminalLine>
            </Terminal>
          )}
        </>
      )}
    </>
  )
}
