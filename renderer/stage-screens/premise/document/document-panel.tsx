/** The stage’s two documents, one at a time: to be read and commented on, compared with its last version, or edited. */
import { ArrowLeftRight, Download, FileText, LoaderCircle, Pencil } from 'lucide-react'
import { useState } from 'react'
import type { Artifact } from '../../../../main/session/records'
import type { DocumentName, Stage01Phase } from '../../../../main/stages/definition/premise/records'
import { type ChangeRequest, useComments } from '../../../library/comments'
import { DiffView } from '../../../library/diffs/diff-view'
import { useApi } from '../../../ui/data'
import { Button, cx, Icon, InlineAlert, Loading, Pill, Tabs } from '../../../ui/kit'
import { CommentableMarkdown, openTab, Pane, PaneBody, useStageAgent } from '../../common'
import styles from './document-panel.module.css'
import { EditForm } from './edit-form'
import { documentOf, emptyText } from './rights'
import { type DocumentEdit, useEditor } from './use-editor'

type View = 'document' | 'changes' | 'raw'

interface DocumentPanelProps {
  projectId: string
  brainstorm: Artifact | null
  spec: Artifact | null
  /** The documents are what was known at an earlier time. */
  remembered: boolean
  doc: DocumentName
  onDoc: (doc: DocumentName) => void
  phase: Stage01Phase
  /** The agent is at work. */
  working: boolean
  changeRequest: ChangeRequest | null
  edit: DocumentEdit | null
}

export function DocumentPanel({
  projectId,
  brainstorm,
  spec,
  remembered,
  doc,
  onDoc,
  phase,
  working,
  changeRequest,
  edit,
}: DocumentPanelProps) {
  const artifact = documentOf({ brainstorm, spec }, doc)
  const version = artifact?.currentVersion ?? 0
  const [chosen, setChosen] = useState<View>('document')
  const [downloading, setDownloading] = useState(false)
  const comments = useComments(artifact)

  // A new version comes in the place of the one before, so that the reader stays where they are.
  const content = useApi(
    'pipeline.getArtifactContent',
    artifact && (() => window.plovin!.pipeline.getArtifactContent(artifact.id)),
    [artifact?.id],
    { asOf: String(version) },
  )
  const comparing = chosen === 'changes' && version > 1
  const diff = useApi(
    'pipeline.getArtifactDiff',
    comparing && (() => window.plovin!.pipeline.getArtifactDiff(artifact!.id, version - 1, version)),
    [artifact?.id, version],
  )
  const known = !remembered && !content.loading && !content.refreshing
  const editor = useEditor(edit, `${projectId}:${doc}`, content.data, known)
  // What the user has saved needn't be waited for.
  const text = (content.refreshing && editor.saved) || content.data

  const tabs = [
    { id: 'document' as const, label: doc },
    {
      id: 'changes' as const,
      label: version > 1 ? `Changes v${version - 1} → v${version}` : 'Changes',
      disabled: version <= 1,
    },
    { id: 'raw' as const, label: 'Raw markdown', disabled: !artifact },
  ]
  const view = openTab(tabs, chosen)

  const download = async () => {
    setDownloading(true)
    await window.plovin!.pipeline.downloadArtifact(artifact!.id).catch(() => null)
    setDownloading(false)
  }
  const openEditor = () => {
    setChosen('document')
    void editor.open()
  }

  function body() {
    if (!artifact) return <Empty doc={doc} coming={working && COMING.has(phase)} />
    if (editor.draft) {
      return (
        <EditForm
          editor={editor}
          file={doc}
          version={version}
          approved={artifact.approval === 'approved'}
          unavailable={edit?.unavailable ?? null}
        />
      )
    }
    if (content.loading) return <Loading>Loading {doc}…</Loading>
    if (text === null) return <InlineAlert tone="danger">{content.error}</InlineAlert>
    if (view === 'raw') return <pre className={styles.raw}>{text}</pre>
    if (view === 'changes') return <DiffView state={diff} />
    return (
      <CommentableMarkdown
        artifact={artifact}
        source={text}
        comments={comments}
        changeRequest={changeRequest}
      />
    )
  }

  const other: DocumentName = doc === 'SPEC.md' ? 'brainstorm.md' : 'SPEC.md'
  return (
    <Pane aria-label="Documents">
      <Tabs
        tabs={tabs}
        value={view}
        onChange={setChosen}
        label="Document views"
        className={styles.tabs}
        actions={
          artifact && (
            <>
              {edit && (
                <Button
                  size="sm"
                  variant="ghost"
                  icon={Pencil}
                  loading={editor.busy === 'opening'}
                  disabled={edit.unavailable !== null || editor.draft !== null || text === null}
                  title={edit.unavailable ?? `Edit ${doc} yourself: it becomes v${version + 1}`}
                  onClick={openEditor}
                >
                  Edit
                </Button>
              )}
              <Button
                size="sm"
                variant="ghost"
                icon={Download}
                title={`Download ${doc}`}
                loading={downloading}
                onClick={download}
              >
                Download
              </Button>
            </>
          )
        }
      />
      <PaneBody className={cx(styles.body, !artifact && styles.nothing)}>
        {artifact && (
          <div className={styles.standing}>
            <Pill mono>
              v{version} · {artifact.approval === 'approved' ? 'approved' : 'draft'}
            </Pill>
            {brainstorm && spec && (
              <Button variant="link" icon={ArrowLeftRight} onClick={() => onDoc(other)}>
                Open {other}
              </Button>
            )}
          </div>
        )}
        {!editor.draft && editor.error && <InlineAlert tone="danger">{editor.error.message}</InlineAlert>}
        {content.error && text !== null && <InlineAlert tone="danger">{content.error}</InlineAlert>}
        {body()}
      </PaneBody>
    </Pane>
  )
}

const COMING: ReadonlySet<Stage01Phase> = new Set(['answering', 'spec_questions'])

function Empty({ doc, coming }: { doc: DocumentName; coming: boolean }) {
  const agent = useStageAgent()
  return (
    <div className={styles.empty}>
      <Icon icon={coming ? LoaderCircle : FileText} size={20} className={coming ? styles.spin : undefined} />
      <p>{emptyText(doc, agent.name)}</p>
    </div>
  )
}
