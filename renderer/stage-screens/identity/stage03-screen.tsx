/** Stage 03: from a brief, and whatever there is of a brand, to a logo and the tokens that all screens follow. */
import { useState } from 'react'
import { flushSync } from 'react-dom'
import type { Deliverable, DirectionId, IdentityRequest } from '../../../main/stages/design/identity/records'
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
import { draftTask, kitInputOf } from './brand/kit'
import { BriefPanel, KIT_ID } from './brief/brief-panel'
import { FileDialog } from './dialogs/file-dialog'
import { RegenerateDialog, type Scope } from './dialogs/regenerate-dialog'
import { TokensDialog } from './dialogs/tokens-dialog'
import { useBriefDraft, useKitDraft } from './drafts'
import { engineName, GENERATE_LABEL, regenerateLabel, useIdentityEngines } from './engines'
import { Header03 } from './header'
import { canRetry } from './output/generation-error'
import { OutputPane } from './output/output-pane'
import { shownDirection } from './output/styleguide'
import styles from './stage03-screen.module.css'
import { type LoadedStage03, useStage03 } from './use-stage03'

export function Stage03Screen({ projectId }: { projectId: string }) {
  const handle = useStage03(projectId)
  return isShown(handle) ? <Loaded handle={handle} /> : <StageLoading handle={handle} />
}

type Open =
  | { dialog: 'tokens'; directionId: DirectionId }
  | { dialog: 'regenerate' }
  | { dialog: 'file'; file: Deliverable }

function Loaded({ handle }: { handle: LoadedStage03 }) {
  const { state, busy, remembered } = handle
  const { projectId, phase, working, stage, run, directions, mode } = state
  const { canRun } = useStageAccess()
  const brief = useBriefDraft(state)
  const kit = useKitDraft(state)
  const [feedback, setFeedback] = useFeedbackDraft(`stage03:${projectId}`, remembered ? null : run, working)
  const [kitAsked, setKitAsked] = useState(false)
  const [editing, setEditing] = useState(false)
  const [open, setOpen] = useState<Open | null>(null)
  const close = () => setOpen(null)

  const stale = phase === 'approved' && stage.stale
  const canRegenerate = directions.length > 0 && (phase === 'review' || stale)
  const editable = canRun && !busy && phase === 'review'
  const showKit = mode === 'brand_kit' || state.kit !== null || kitAsked || kit.changed
  const task = showKit ? draftTask(kit.value) : 'directions'
  const engines = useIdentityEngines(state, task)
  const selected = directions.find(({ id }) => id === state.selected) ?? null
  const shown = shownDirection(state)
  // Others may select another one meanwhile.
  const retouched = open?.dialog === 'tokens' && directions.find(({ id }) => id === open.directionId)
  const edited = brief.changed || kit.changed
  const undrawable = !working && engines.lacks.some(({ why }) => why === 'no_images')
  const failed = canRetry(state) && !edited
  // What a failed rework leaves in review can still be approved.
  const held = (undrawable || failed) && phase !== 'approved' && stage.status !== 'needs_review'

  const inputs = (): IdentityRequest => ({
    brief: brief.value,
    kit: showKit ? kitInputOf(kit.value) : null,
  })
  const begun = () => {
    brief.sent()
    kit.sent()
    setEditing(false)
  }
  const generate = async () => {
    if (await handle.generate(inputs())) begun()
  }
  const regenerate = async (scope: Scope, text: string) => {
    const request = { ...inputs(), scope, selected: state.selected, feedback: text || null }
    const refusal = await handle.regenerate(request)
    if (!refusal) begun()
    return refusal
  }
  const upload = async () => {
    const logo = await handle.pickLogo()
    if (!logo) return
    flushSync(() => {
      setKitAsked(true)
      setEditing(true)
      kit.edit({ ...kit.value, logo })
    })
    document.getElementById(KIT_ID)?.scrollIntoView({ block: 'start' })
  }

  const changeRequest: ChangeRequest = {
    projectId,
    stageNumber: stage.number,
    afterRun: run?.number ?? null,
    async send(text) {
      const refusal = await regenerate(selected ? 'selected' : 'all', text)
      if (refusal) handle.showRefusal(refusal)
      return refusal === null
    },
    unavailable: busy
      ? 'The visual identity is being generated right now.'
      : canRegenerate
        ? null
        : phase === 'locked'
          ? 'An earlier stage has to be approved first.'
          : 'The visual identity is approved.',
  }

  return (
    <>
      <StagePage
        // The notice says it, with what helps.
        handle={undrawable && handle.errorCode === 'no_images' ? { ...handle, error: null } : handle}
        actions={
          <StageActionsGuard badge passthrough={phase === 'approved'}>
            <Actions03
              handle={handle}
              canRegenerate={canRegenerate}
              task={task}
              lacks={engines.lacks}
              leads={canRetry(state) && !held}
              onGenerate={generate}
              onRegenerate={() => setOpen({ dialog: 'regenerate' })}
              unsent={feedback.trim() || (edited ? 'The changes to the brief' : '')}
            />
          </StageActionsGuard>
        }
        head={<Header03 state={state} engine={engines.current} />}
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
            brief={brief}
            kit={kit}
            showKit={showKit}
            onShowKit={() => setKitAsked(true)}
            sendLabel={canRegenerate ? regenerateLabel(state) : GENERATE_LABEL[task]}
            editing={editing || phase === 'not_started'}
            onEditing={setEditing}
            editable={canRun && !busy && (phase === 'not_started' || canRegenerate)}
          />
          <OutputPane
            handle={handle}
            engines={engines}
            task={task}
            editable={editable}
            undrawable={undrawable}
            held={held}
            onGenerate={generate}
            onUpload={upload}
            onEditTokens={() => selected && setOpen({ dialog: 'tokens', directionId: selected.id })}
            onOpenFile={file => setOpen({ dialog: 'file', file })}
          />
        </Panes>
      </StagePage>
      {retouched && (
        <TokensDialog
          direction={retouched}
          onSave={tokens => handle.save({ kind: 'tokens', directionId: retouched.id, tokens })}
          onClose={close}
        />
      )}
      {open?.dialog === 'regenerate' && (
        <RegenerateDialog
          selected={selected}
          engine={engineName(engines.next)}
          ownLogo={task !== 'directions'}
          feedback={feedback}
          onFeedback={setFeedback}
          onRegenerate={regenerate}
          onClose={close}
        />
      )}
      {open?.dialog === 'file' && shown && (
        <FileDialog
          file={state.deliverables.find(({ fileName }) => fileName === open.file.fileName) ?? open.file}
          direction={shown}
          artifact={state.artifacts[open.file.fileName] ?? null}
          changeRequest={changeRequest}
          onClose={close}
        />
      )}
    </>
  )
}
