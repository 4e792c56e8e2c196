/** The pipeline that a project made from the template would begin with. Nothing is created for it. */
import { Eye } from 'lucide-react'
import { Fragment, useState } from 'react'
import { firstIterationIds } from '../../../../common/pipelines'
import { blockingTools } from '../../../../common/who-can'
import type { TemplateStage } from '../../../../main/session/records'
import { STATUS_META } from '../../../integrations/catalog'
import { gateText, type StageOutput, type ToolStatuses } from '../../../projects/pipeline/stages/rules'
import { StageRow } from '../../../projects/pipeline/stages/stage-row'
import { chipsFor } from '../../../projects/pipeline/stages/tool-statuses'
import {
  GATE_META,
  gateDescription,
  iterationStartId,
  phaseOf,
  phaseSpan,
  stageLabel,
  type TemplateDraft,
} from '../../../projects/template-model'
import { counted, pad2 } from '../../../ui/format'
import { Button, Dialog, Icon, InlineAlert } from '../../../ui/kit'
import { loopOf, nameOf } from '../data/words'
import styles from './preview-dialog.module.css'

/**
 * Shows a draft as the stage list of a project that hasn't run yet: each stage becomes a row
 * without a last run, with a note about its gate inside. What the loop adds is worked out first,
 * namely the stages of the first iteration and the stage where later ones begin, and then goes
 * into the notes, the footer and the closing line. Without a loop, these additions drop out. The
 * draft is read and not changed, and the open row is the only state. Kinds that this map leaves
 * out are shown with a file as their output.
 */
const OUTPUT_KIND: Partial<Record<TemplateStage['kind'], StageOutput['kind']>> = {
  implementation: 'repo',
  deploy_test: 'url',
  deploy_production: 'url',
}

interface PreviewDialogProps {
  draft: TemplateDraft
  toolStatus: ToolStatuses
  onClose: () => void
}

export function PreviewDialog({ draft, toolStatus, onClose }: PreviewDialogProps) {
  const { stages } = draft
  // One id, so opening a stage closes the one that was open, and pressing the open one sets it
  // back to null.
  const [expandedId, setExpandedId] = useState<string | null>(null)
  const loop = loopOf(draft)
  // Without a loop there are no later iterations, so no stage is marked as running in the first
  // one only.
  const firstOnlyIds = loop ? firstIterationIds(loop, stages) : []
  // "02 · Features": the stage with which later iterations begin
  const restartStage = loop && stageLabel(stages, iterationStartId(loop, stages) ?? loop.reentryStageId)
  return (
    <Dialog
      width={880}
      icon={Eye}
      title={`${nameOf(draft)} — as a new project`}
      subtitle="The pipeline a project created from this template starts with. Nothing is created."
      footerNote={footerNote(stages, restartStage)}
      footer={
        <Button autoFocus onClick={onClose}>
          Close
        </Button>
      }
      flush
      onClose={onClose}
    >
      <BlockedTools stages={stages} toolStatus={toolStatus} />
      {stages.map((stage, index) => {
        // The heading of a phase is drawn above the stage that comes first in its list. For a
        // phase with the stages 02 and 03 it stands above 02 and isn't repeated. This relies on
        // the stages of a phase standing together in the template. A phase without stages gets no
        // heading.
        const phase = phaseOf(loop, stage.id)
        return (
          <Fragment key={stage.id}>
            {phase?.stageIds[0] === stage.id && (
              <h3 className={styles.phase}>
                <span className={styles.phaseName}>{phase.name.trim() || 'Phase'}</span> ·{' '}
                {phaseSpan(phase, stages)}
              </h3>
            )}
            <StageRow
              stage={{
                number: index + 1,
                name: stage.name.trim() || 'Untitled stage',
                status: 'not_started',
                stale: false,
                lastRunAt: null,
              }}
              output={{ label: stage.artifactName || '—', kind: OUTPUT_KIND[stage.kind] ?? 'file' }}
              chips={chipsFor(stage.tools, toolStatus)}
              expanded={stage.id === expandedId}
              onToggle={() => setExpandedId(stage.id === expandedId ? null : stage.id)}
            >
              <StageNote
                stage={stage}
                index={index}
                total={stages.length}
                isFirstOnly={firstOnlyIds.includes(stage.id)}
              />
            </StageRow>
          </Fragment>
        )
      })}
      {restartStage && (
        <p className={styles.phase}>
          <span className={styles.phaseName}>Maintain</span> · the backlog, incidents and feedback feed the
          next iteration, which starts again at {restartStage}
        </p>
      )}
    </Dialog>
  )
}

/**
 * Builds the footer from the count, the way the first stage begins and, for loops, the way back.
 * With four stages, a premise first and a restart at "02 · Features", the text after the count is
 * "stage 01 starts as soon as the project is created · loops back to 02 after stage 04 ships".
 */
function footerNote(stages: readonly TemplateStage[], restartStage: string | null) {
  // The kind of the first stage decides the wording. A template without stages has no such kind
  // and gets the second one.
  const beginning =
    stages[0]?.kind === 'premise'
      ? 'stage 01 starts as soon as the project is created'
      : 'stage 01 opens when the project is created'
  const parts = [counted(stages.length, 'stage'), beginning]
  if (restartStage) {
    // The label begins with the stage's number, so the part before the first space is that number:
    // "02 · Features" gives "02". A change in how labels are worded would have to be followed
    // here.
    parts.push(`loops back to ${restartStage.split(' ')[0]} after stage ${pad2(stages.length)} ships`)
  }
  return parts.join(' · ')
}

/** Warns of tools that would keep a stage from starting. Draws nothing until the tools are loaded. */
function BlockedTools({
  stages,
  toolStatus,
}: Pick<PreviewDialogProps, 'toolStatus'> & Pick<TemplateDraft, 'stages'>) {
  if (!toolStatus) return null
  // Stages start by the same rule. A tool that was never connected doesn't keep any from starting.
  const blocking = stages.flatMap(({ kind, tools }, index) =>
    blockingTools({ kind, number: index + 1, tools }, toolId => toolStatus.get(toolId)?.status),
  )
  // Empty when no tool blocks a stage, and also when the template has no stages.
  if (!blocking.length) return null
  // A tool that blocks three stages comes up three times in the list. The set holds finished
  // texts, so the same name with the same status is written once, in the order in which the stages
  // need it.
  const toolTexts = new Set(
    blocking.map(({ name, status }) => `${name} (${STATUS_META[status].label.toLowerCase()})`),
  )
  return (
    <InlineAlert tone="warning" className={styles.blocked}>
      A stage can’t start while one of its tools needs attention: {[...toolTexts].join(', ')}.
    </InlineAlert>
  )
}

interface StageNoteProps {
  stage: TemplateStage
  index: number
  total: number
  /** Whether the stage runs in the first iteration only. */
  isFirstOnly: boolean
}

/**
 * Puts into words what follows the stage. The retries are mentioned from two attempts on, since a
 * single attempt leaves nothing to repeat: 3 adds "Retries up to 3 attempts on failure." and 1
 * adds nothing. The index counts from 0, so it is raised by one where a stage number is wanted. A
 * blank artifact name falls back to a wording without it.
 */
function StageNote({ stage, index, total, isFirstOnly }: StageNoteProps) {
  const { gate, kind, maxAttempts } = stage
  const { icon, option } = GATE_META[gate]
  return (
    <div className={styles.note}>
      <p className={styles.gate}>
        <Icon icon={icon} size={13} />
        <span>
          After this stage: {option.toLowerCase()}. {gateDescription(gate, stage, index, total)}
          {maxAttempts > 1 && ` Retries up to ${maxAttempts} attempts on failure.`}
        </span>
      </p>
      {/* A person always has to let a release begin, whatever the gate is set to. */}
      {kind === 'deploy_production' && <p>Gate: {gateText({ kind, number: index + 1, gateMode: gate })}</p>}
      {isFirstOnly && (
        <p>
          Runs in the first iteration only: later iterations keep{' '}
          {stage.artifactName.trim() ? `the approved ${stage.artifactName.trim()}` : 'it approved'}.
        </p>
      )}
    </div>
  )
}
