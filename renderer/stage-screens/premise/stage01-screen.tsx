/** Stage 01: from the project’s premise, in a conversation with an agent, to the brainstorm and the SPEC. */
import { useRef, useState } from 'react'
import type { DocumentName } from '../../../main/stages/definition/premise/records'
import { useStageAccess } from '../../ui/session'
import {
  CarriedBanner,
  FailedElsewhere,
  isShown,
  Panes,
  SentBack,
  SessionAgentProvider,
  StageLoading,
  StagePage,
  useAutoStart,
  useLacks,
} from '../common'
import { Actions } from './actions'
import { Conversation } from './conversation/conversation'
import { DocumentPanel } from './document/document-panel'
import { changeRequestOf, editUnavailable } from './document/rights'
import { Header } from './header'
import styles from './stage01-screen.module.css'
import { type LoadedStage01, useStage01 } from './use-stage01'

export function Stage01Screen({ projectId }: { projectId: string }) {
  const s = useStage01(projectId)
  useAutoStart(s, ({ phase }) => phase === 'not_started', s.start)
  if (!isShown(s)) return <StageLoading s={s} />
  return (
    <SessionAgentProvider model={s.state.model}>
      <Loaded s={s} />
    </SessionAgentProvider>
  )
}

const LACKING = ['agent_missing', 'vask_missing']

function Loaded({ s }: { s: LoadedStage01 }) {
  const { state, busy } = s
  const { stage, phase, working, spec, brainstorm } = state
  const { canRun } = useStageAccess()
  const saysLacks = useLacks(stage).length > 0 && phase === 'not_started'
  const composer = useRef<HTMLTextAreaElement>(null)

  const newest: DocumentName = spec ? 'SPEC.md' : 'brainstorm.md'
  const versions = `${spec?.currentVersion} ${brainstorm?.currentVersion}`
  const [shown, setShown] = useState({ doc: newest, versions })
  // A new version turns the panel to the newest document.
  if (shown.versions !== versions) setShown({ doc: newest, versions })
  const { doc } = shown
  const setDoc = (next: string) => setShown({ doc: next as DocumentName, versions })

  return (
    <StagePage
      // What is missing stands where the stage would be started.
      s={saysLacks && LACKING.includes(s.errorCode ?? '') ? { ...s, error: null } : s}
      actions={<Actions s={s} onChange={() => composer.current?.focus()} />}
      head={<Header state={state} />}
      goOn={s.retry}
      notices={
        <>
          <FailedElsewhere state={state} />
          <SentBack state={state} />
          <CarriedBanner
            stage={stage}
            artifactName="SPEC.md"
            busy={busy || !canRun}
            onRegenerate={s.requestChanges}
          />
        </>
      }
    >
      <Panes className={styles.panes}>
        <Conversation s={s} composer={composer} onSelectDoc={setDoc} />
        <DocumentPanel
          projectId={state.projectId}
          brainstorm={brainstorm}
          spec={spec}
          remembered={s.remembered}
          doc={doc}
          onDoc={setDoc}
          phase={stage.status === 'failed' && !working && phase === 'answering' ? 'not_started' : phase}
          working={working !== null}
          changeRequest={changeRequestOf(state, s, doc, busy)}
          edit={{
            open: () => s.openEditor(doc),
            save: (content, etag) => s.editDocument(doc, content, etag),
            unavailable: editUnavailable(state, doc, busy, canRun),
          }}
        />
      </Panes>
    </StagePage>
  )
}
