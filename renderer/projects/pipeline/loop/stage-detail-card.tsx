/** Everything about the stage that is chosen on the loop, and the ways to it. */
import { ArrowRight, Repeat } from 'lucide-react'
import { useNavigate } from 'react-router'
import { kindOf } from '../../../../common/stage-kinds'
import { standingOf } from '../../../../common/whose-turn'
import type { Project, RunCheck, Stage } from '../../../../main/session/records'
import { useApi } from '../../../ui/data'
import { chipStatus, hasStageScreen, pad2, stagePath, stageWhen, toolName } from '../../../ui/format'
import { Badge, Button, Card, cx, Icon, InlineAlert, KVList, SIGNS, Sign, ToolChip } from '../../../ui/kit'
import { gateText, howGateOpens, stageAgent, stageTools, type ToolStatuses } from '../stages/rules'
import { isLoopProject, nextIteration, nodeTone, ordinal, phaseOfStage } from './loop'
import styles from './loop-cards.module.css'
import nodeStyles from './node.module.css'

interface StageDetailCardProps {
  project: Project
  stage: Stage
  statuses: ToolStatuses
}

/**
 * Draws from the project it is given, and loads just the run's details itself. The helpers below
 * turn the stage into short labels, and a dash stands where there is nothing to name.
 */
export function StageDetailCard({ project, stage, statuses }: StageDetailCardProps) {
  const navigate = useNavigate()
  const runId = stage.currentRunId
  // Handed to both loads on the card as `asOf`. It changes with any activity in the project, with
  // the stage's status and with its run, so data that was read under an older key can be told from
  // data that is current.
  const refreshKey = `${project.lastActivity}|${stage.status}|${runId}`
  // `getRun` needs an id, so a stage without a current run passes that empty value in place of a
  // function.
  const run = useApi('pipeline.getRun', runId && (() => window.plovin!.pipeline.getRun(runId)), [runId], {
    asOf: refreshKey,
  })

  const tools = stageTools(stage, statuses)
  // A first attempt isn't mentioned, and neither is any attempt until the run has loaded. Until
  // then "Started" shows just the time, and the suffix joins it later.
  const attempt = run.data && run.data.attempt > 1 ? ` · ${ordinal(run.data.attempt)} attempt` : ''
  // A stage that isn't started can still have the time of an earlier iteration, or of a canceled run.
  const started = stage.status === 'not_started' ? '—' : stageWhen(stage) + attempt
  // `find(Boolean)` skips empty reasons, so reasons of "" and "No tests" give "No tests". With
  // nothing but empty ones, or none, it returns undefined and the gate's own text is used.
  const description = stage.gate.reasons.find(Boolean) ?? `${stage.name}: ${gateText(stage)}.`
  // The project's id is encoded, as a character such as & in it would otherwise end the parameter
  // early.
  const runsPath = `/runs?project=${encodeURIComponent(project.id)}&stage=${stage.number}`

  return (
    <Card role="group" aria-label="Stage detail">
      <header className={styles.place}>
        <p className={styles.overline}>
          {phaseOfStage(project.loop, stage.number)?.name ?? 'Stage'} · {stage.number} of{' '}
          {project.stages.length}
        </p>
        <Badge status={standingOf(stage)} />
      </header>
      <div className={styles.head}>
        <span className={cx(nodeStyles.node, nodeStyles[nodeTone(standingOf(stage))], styles.badge)}>
          {pad2(stage.number)}
        </span>
        <h2 title={stage.name} className={styles.name}>
          {stage.name}
        </h2>
      </div>
      <p className={styles.text}>{description}</p>
      <KVList
        items={[
          { key: 'Agent', value: agentOf(stage, tools, statuses) },
          { key: 'Started', value: started },
          { key: 'Gate', value: gateLabel(stage) },
          { key: 'Feeds', value: nextReceiver(project, stage) },
        ]}
      />
      {stage.carried && (
        <p className={styles.carried}>
          <Icon icon={Repeat} />
          Carried over from iteration {stage.carried.fromIteration}
        </p>
      )}
      {stage.loopReturn && <ReturnedAlert {...stage.loopReturn} />}
      {kindOf(stage) === 'testing' && runId && <Checks runId={runId} refreshKey={refreshKey} />}
      {tools.length > 0 && (
        <div className={styles.tools}>
          {tools.map(tool => (
            <ToolChip key={tool} label={toolName(tool)} status={chipStatus(statuses?.get(tool)?.status)} />
          ))}
        </div>
      )}
      <div className={styles.actions}>
        {hasStageScreen(stage) && (
          <Button iconRight={ArrowRight} onClick={() => navigate(stagePath(stage))}>
            Open stage {pad2(stage.number)}
          </Button>
        )}
        <Button onClick={() => navigate(runsPath)}>Logs</Button>
      </div>
    </Card>
  )
}

/**
 * The check for a coding agent reads `tools`, which `stageTools` has worked out, while the name is
 * taken from the stage's own list. Without a coding agent the first tool of that list speaks for
 * the stage, so its order matters. An empty list gives a dash.
 */
function agentOf(stage: Stage, tools: readonly string[], statuses: ToolStatuses) {
  const usesCodingAgent = tools.includes('claude_code') || tools.includes('opencode')
  const tool = usesCodingAgent ? stageAgent(stage.tools, statuses) : stage.tools[0]
  return tool ? toolName(tool) : '—'
}

/**
 * A gate for which `howGateOpens` finds no way needs a person's approval, whatever `gateMode`
 * says, so this is asked first. An empty artifact name counts as missing and gives "Approve the
 * output".
 */
function gateLabel(stage: Pick<Stage, 'number' | 'kind' | 'gateMode' | 'artifactName'>): string {
  if (!howGateOpens(stage)) return `Approve ${stage.artifactName || 'the output'}`
  return stage.gateMode === 'auto' ? 'Auto-continue' : 'Pause on failure'
}

/** The next stage, or for the last one the next iteration: it works with what this stage has produced. */
function nextReceiver(project: Project, { number }: Stage) {
  // Goes by the stages' numbers and not by their place in the array, so neither gaps nor another
  // order matter: after 7, with 10, 8 and 9 left, the answer is 8. `toSorted` returns a new array.
  const laterStages = project.stages.filter(stage => stage.number > number)
  const nextStage = laterStages.toSorted((a, b) => a.number - b.number)[0]
  if (nextStage) return `${pad2(nextStage.number)} · ${nextStage.name}`
  // Reached just by the stage with the highest number. In a pipeline that runs once, nothing
  // receives its work.
  return isLoopProject(project) ? `Iteration ${nextIteration(project)}` : '—'
}

/** Says which later stage has sent the work back to this one, and why. */
function ReturnedAlert({ from, attempts, maxAttempts }: NonNullable<Stage['loopReturn']>) {
  const sender = from.stageNumber ? pad2(from.stageNumber) : '—'
  return (
    <InlineAlert tone="warning" title={`Returned from ${sender} · attempt ${attempts} of ${maxAttempts}`}>
      {from.reasons[0]}
    </InlineAlert>
  )
}

/**
 * A component of its own, so that its hook runs just while the card shows a testing stage with a
 * run. The card can't call the hook under a condition itself.
 */
function Checks({ runId, refreshKey }: { runId: string; refreshKey: string }) {
  const { data, loading, error } = useApi(
    'pipeline.getChecks',
    () => window.plovin!.pipeline.getChecks(runId),
    [runId],
    { asOf: refreshKey },
  )
  // Checks that are there are shown even while they load again or after an error. Without any,
  // loading comes before the error, and "No checks yet." is left for a load that has ended without
  // one.
  return (
    <section aria-label="Checks" className={styles.checks}>
      <h3 className={styles.overline}>Checks</h3>
      {data?.length ? (
        <ul>
          {data.map(check => (
            <CheckRow key={check.id} {...check} />
          ))}
        </ul>
      ) : (
        <p className={styles.quiet}>{loading ? 'Loading checks…' : (error ?? 'No checks yet.')}</p>
      )}
    </section>
  )
}

function CheckRow({ name, status, summary }: RunCheck) {
  // Both null and an empty summary fall back to the status in words, so that no row ends blank.
  const result = summary || SIGNS[status].label.toLowerCase()
  return (
    <li className={styles.check}>
      <Sign state={status} />
      <span title={name} className={styles.cut}>
        {name}
      </span>
      <span title={result} className={styles.said}>
        {result}
      </span>
    </li>
  )
}
