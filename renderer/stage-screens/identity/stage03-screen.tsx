/** Stage 03: from a brief, and whatever there is of a brand, to a logo and the tokens that all screens follow. */
import { useState } from 'react'
import { flushSync } from 'react-dom'
import type { Failure } from '../../../main/core/result'
import type { ChangeRequest } from '../../library/comments'
import { StageActionsGuard, useStageAccess } from '../../ui/session'
import {
  CarriedBanner,
  FailedElsewhere,
  isShown,
  Panes,
  SentBack,
  StageLoading,
  StagePage,
  useFeedbackDraft,
} from '../common'
import { Actions03 } from './actions'
import { BriefPanel, KIT_ID } from './brief/brief-panel'
import { type Dialog03, OpenDialog } from './dialogs/open-dialog'
import type { Scope } from './dialogs/regenerate-dialog'
import { engineName, GENERATE_LABEL, regenerateLabel, useIdentityEngines } from './engines'
import { Header03 } from './header'
import { canRetry } from './output/generation-error'
import { OutputPane } from './output/output-pane'
import styles from './stage03-screen.module.css'
import { useNextInputs } from './use-next-inputs'
import { type LoadedStage03, useStage03 } from './use-stage03'

export function Stage03Screen({ projectId }: { projectId: string }) {
  const handle = useStage03(projectId)
  return isShown(handle) ? <Loaded handle={handle} /> : <StageLoading handle={handle} />
}

function Loaded({ handle }: { handle: LoadedStage03 }) {
  const { state, busy, remembered } = handle
  const { projectId, phase, working, stage, run, directions } = state
  const { canRun } = useStageAccess()
  const inputs = useNextInputs(state)
  // The feedback of a failed run comes back into the field. A view remembered from an earlier visit may not have the newest run yet.
  const [feedback, setFeedback] = useFeedbackDraft(`stage03:${projectId}`, remembered ? null : run, working)
  const [editing, setEditing] = useState(false)
  const [dialog, setDialog] = useState<Dialog03 | null>(null)
  const engines = useIdentityEngines(state, inputs.task)

  const stale = phase === 'approved' && stage.stale
  const canRegenerate = directions.length > 0 && (phase === 'review' || stale)
  const selected = directions.find(({ id }) => id === state.selected) ?? null

  const lacksImages = !working && engines.lacks.some(({ why }) => why === 'no_images')
  const isRetryNext = canRetry(state) && !inputs.isChanged
  // Whether the notice about that has the screen’s primary button. What a failed rework leaves in review can still be approved, and
  // then the approval leads on.
  const noticeLeads = (lacksImages || isRetryNext) && phase !== 'approved' && stage.status !== 'needs_review'

  const onBegun = () => {
    inputs.markSent()
    setEditing(false)
  }
  const generate = async () => {
    if (await handle.generate(inputs.request())) onBegun()
  }
  /** Answers why the run couldn’t begin, or null. */
  const regenerate = async (scope: Scope, text: string) => {
    const request = { ...inputs.request(), scope, selected: state.selected, feedback: text || null }
    const refusal = await handle.regenerate(request)
    if (!refusal) onBegun()
    return refusal
  }

  /** Begins a brand of the user’s own with a logo from a file, and shows where the rest of it can be added. */
  const uploadLogo = async () => {
    const logo = await handle.pickLogo()
    if (!logo) return
    flushSync(() => {
      inputs.openKit()
      setEditing(true)
      inputs.kit.edit({ ...inputs.kit.value, logo })
    })
    document.getElementById(KIT_ID)?.scrollIntoView({ block: 'start' })
  }

  return (
    <>
      <StagePage
        // That nobody can draw is said by a notice, together with what helps.
        handle={lacksImages && handle.errorCode === 'no_images' ? { ...handle, error: null } : handle}
        actions={
          <StageActionsGuard badge passthrough={phase === 'approved'}>
            <Actions03
              handle={handle}
              canRegenerate={canRegenerate}
              task={inputs.task}
              lacks={engines.lacks}
              isStartPrimary={canRetry(state) && !noticeLeads}
              onGenerate={generate}
              onRegenerate={() => setDialog({ name: 'regenerate' })}
              unsent={feedback.trim() || (inputs.isChanged ? 'The changes to the brief' : '')}
            />
          </StageActionsGuard>
        }
        head={<Header03 state={state} engine={engines.current} lacks={engines.lacks} />}
        goOn={handle.retry}
        notices={
          <>
            <FailedElsewhere state={state} />
            <SentBack state={state} />
            <CarriedBanner stage={stage} artifactName="styleguide.md" />
          </>
        }
      >
        <Panes className={directions.length ? styles.panes : styles.beginning}>
          <BriefPanel
            handle={handle}
            engines={engines}
            inputs={inputs}
            sendLabel={canRegenerate ? regenerateLabel(state) : GENERATE_LABEL[inputs.task]}
            editing={editing || phase === 'not_started'}
            onEditing={setEditing}
            editable={canRun && !busy && (phase === 'not_started' || canRegenerate)}
          />
          <OutputPane
            handle={handle}
            engines={engines}
            task={inputs.task}
            editable={canRun && !busy && phase === 'review'}
            lacksImages={lacksImages}
            noticeLeads={noticeLeads}
            onGenerate={generate}
            onUpload={uploadLogo}
            onEditTokens={() => selected && setDialog({ name: 'tokens', directionId: selected.id })}
            onOpenFile={file => setDialog({ name: 'file', file })}
          />
        </Panes>
      </StagePage>
      {dialog && (
        <OpenDialog
          dialog={dialog}
          handle={handle}
          selected={selected}
          engine={engineName(engines.next)}
          ownLogo={inputs.task !== 'directions'}
          feedback={feedback}
          onFeedback={setFeedback}
          onRegenerate={regenerate}
          changeRequest={changeRequestOf(handle, {
            canRegenerate,
            send: text => regenerate(selected ? 'selected' : 'all', text),
          })}
          onClose={() => setDialog(null)}
        />
      )}
    </>
  )
}

interface ChangeOptions {
  canRegenerate: boolean
  /** Starts a run with this feedback, and answers why it couldn’t begin, or null. */
  send: (feedback: string) => Promise<Failure | null>
}

/** How comments on a file are sent to the agent as feedback. */
function changeRequestOf(handle: LoadedStage03, { canRegenerate, send }: ChangeOptions): ChangeRequest {
  const { projectId, stage, run } = handle.state
  return {
    projectId,
    stageNumber: stage.number,
    afterRun: run?.number ?? null,
    async send(text) {
      const refusal = await send(text)
      if (refusal) handle.showRefusal(refusal)
      return refusal === null
    },
    unavailable: whyUnchangeable(handle, canRegenerate),
  }
}

/** Why no change of the identity can be asked for now, or null when one can. */
function whyUnchangeable({ busy, state }: LoadedStage03, canRegenerate: boolean): string | null {
  if (busy) return 'The visual identity is being generated right now.'
  if (canRegenerate) return null
  if (state.phase === 'locked') return 'An earlier stage has to be approved first.'
  return 'The visual identity is approved.'
}
