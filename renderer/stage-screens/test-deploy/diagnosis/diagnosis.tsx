/** Under a failed step: why it may have failed, and what an agent finds out about it. It only looks, and changes nothing. */
import { ChevronDown, ChevronRight, RotateCcw, Square, WandSparkles } from 'lucide-react'
import { useState } from 'react'
import type { AgentEngine } from '../../../../main/core/bridge/agent-labels'
import type { DeployStepView, Diagnosis as Findings } from '../../../../main/stages/test-deploy/records'
import { formatElapsed, formatPartCost } from '../../../ui/format'
import { Button, cx, Icon, InlineAlert, Loading, Pill, Terminal, TerminalLine } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { Elapsed, modelName, STAGE_AGENTS, useStageAgent } from '../../common'
import { hasToWait } from '../actions'
import type { LoadedStage08 } from '../use-stage08'
import { leadingAction } from '../words'
import styles from './diagnosis.module.css'
import { Fixes } from './fixes'

const CONFIDENCE = { high: 'success', medium: 'warning', low: 'neutral' } as const

const TITLE: Record<Exclude<Findings['status'], 'running'>, string> = {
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
  const found = diagnosis?.step === step.key ? diagnosis : null
  return found ? <Investigation handle={handle} found={found} /> : <Offer handle={handle} />
}

/** Nothing is asked of an agent while another one, or a deployment, is at work. */
const isBusy = (handle: LoadedStage08) => hasToWait(handle) || handle.state.working !== null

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

function Investigation({ handle, found }: { handle: LoadedStage08; found: Findings }) {
  const own = useStageAgent()
  const { product } = STAGE_AGENTS[found.agent as AgentEngine] ?? own
  const { status, confidence } = found
  const running = status === 'running'
  const facts = factsOf(found).join(' · ')
  return (
    <section aria-label="Agent diagnosis" className={styles.diagnosis}>
      <header className={styles.head}>
        {running ? (
          <Loading>{product} is investigating…</Loading>
        ) : (
          <>
            <Icon icon={WandSparkles} className={cx(styles.wand, status === 'done' && styles.done)} />
            <h4 className={styles.title}>{TITLE[status]}</h4>
          </>
        )}
        {confidence && <Pill tone={CONFIDENCE[confidence]}>{confidence} confidence</Pill>}
        <span title={running ? undefined : facts} className={styles.facts}>
          {running ? <Elapsed since={found.startedAt} /> : facts}
        </span>
        <StageActionsGuard allow="canDeploy">
          {running && handle.state.autoFix.active ? null : running ? (
            <Button
              size="sm"
              icon={Square}
              disabled={handle.isUnavailable || found.activity === 'Stopping…'}
              onClick={handle.stopDiagnosis}
            >
              Stop
            </Button>
          ) : (
            <Button
              size="sm"
              variant="ghost"
              icon={RotateCcw}
              disabled={isBusy(handle)}
              onClick={handle.diagnose}
            >
              {status === 'done' ? 'Investigate again' : 'Try again'}
            </Button>
          )}
        </StageActionsGuard>
      </header>
      {running && <Progress found={found} />}
      {status === 'done' && <Result handle={handle} found={found} />}
      {(status === 'failed' || status === 'stopped') && <NoResult found={found} />}
    </section>
  )
}

function factsOf({ model, costUsd, startedAt, finishedAt }: Findings): string[] {
  return [
    model && modelName(model),
    formatPartCost(costUsd),
    finishedAt && formatElapsed(Date.parse(finishedAt) - Date.parse(startedAt)),
  ].filter(fact => !!fact) as string[]
}

const Progress = ({ found: { activity, trail } }: { found: Findings }) => (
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

function Result({ handle, found }: { handle: LoadedStage08; found: Findings }) {
  const { summary, rootCause, evidence, fixes } = found
  const needsCommit = fixes.some(({ where }) => where === 'code')
  return (
    <>
      {summary && <p className={styles.summary}>{summary}</p>}
      <Fixes
        // Another investigation suggests others.
        key={found.startedAt}
        handle={handle}
        fixes={fixes}
        reasons={
          (rootCause || evidence.length > 0) && (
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
        }
      />
      {/* The agent may have applied them since. */}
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

/** The conversation beside shows how it goes, and what there is to deploy then. */
function ChangeCode({ handle }: { handle: LoadedStage08 }) {
  const { product } = useStageAgent()
  const [error, setError] = useState<string | null>(null)
  return (
    <div className={styles.offer}>
      <StageActionsGuard allow="canDeploy">
        <Button
          size="sm"
          variant={leadingAction(handle.state) === 'change' ? 'primary' : 'secondary'}
          icon={WandSparkles}
          disabled={isBusy(handle)}
          onClick={async () => {
            const request = 'Make the changes to the code that the diagnosis suggests.'
            const refusal = await handle.agentSend(request, true)
            setError(refusal?.message ?? null)
          }}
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

function NoResult({ found: { error, raw } }: { found: Findings }) {
  const [open, setOpen] = useState(false)
  return (
    <>
      {error && <InlineAlert tone="danger">{error}</InlineAlert>}
      {raw && (
        <>
          <Button
            variant="link"
            icon={open ? ChevronDown : ChevronRight}
            aria-expanded={open}
            className={styles.answer}
            onClick={() => setOpen(!open)}
          >
            The agent’s answer
          </Button>
          {open && (
            <Terminal label="The agent’s answer" className={styles.raw}>
              <TerminalLine>{raw}</TerminalLine>
            </Terminal>
          )}
        </>
      )}
    </>
  )
}
