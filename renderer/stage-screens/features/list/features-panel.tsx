/** The features that the agent proposes: as a list to decide on, and as the document that comes of it. */
import { ArrowDownWideNarrow, Plus } from 'lucide-react'
import { useState } from 'react'
import type { DecidedFeature } from '../../../../main/stages/definition/features/records'
import { type ChangeRequest, useComments } from '../../../library/comments'
import { useApi } from '../../../ui/data'
import { Button, cx, InlineAlert, Loading, Pill, Tabs } from '../../../ui/kit'
import { CommentableMarkdown, Freezable, Middle, openTab, Pane } from '../../common'
import type { LoadedStage02 } from '../use-stage02'
import { FeatureTable } from './feature-table'
import { byPriority, countIncluded } from './features'
import styles from './features-panel.module.css'
import { Empty, GenerationError, Progress } from './generation'

type View = 'features' | 'preview' | 'backlog'

interface FeaturesPanelProps {
  handle: LoadedStage02
  editable: boolean
  onGenerate: () => void
  onOpen: (row: DecidedFeature) => void
  onAdd: () => void
  changeRequest: ChangeRequest | null
}

export function FeaturesPanel({
  handle,
  editable,
  onGenerate,
  onOpen,
  onAdd,
  changeRequest,
}: FeaturesPanelProps) {
  const { features, working, error, preview, productName } = handle.state
  const [chosen, setChosen] = useState<View>('features')
  const [sorted, setSorted] = useState(false)
  const any = features.length > 0
  const frozen = any && working !== null
  const backlog = features.length - countIncluded(features)

  const tabs = [
    { id: 'features' as const, label: 'Features', count: features.length || undefined },
    { id: 'preview' as const, label: `${productName} preview`, disabled: preview === null },
    { id: 'backlog' as const, label: 'Backlog', count: backlog, disabled: !any },
  ]
  const view = openTab(tabs, chosen)
  const rows = view === 'backlog' ? features.filter(({ included }) => !included) : features

  return (
    <Pane aria-label="Features">
      <Tabs
        tabs={tabs}
        value={view}
        onChange={setChosen}
        label="Feature views"
        className={styles.tabs}
        actions={
          view === 'preview' ? (
            <DocumentState handle={handle} />
          ) : (
            any && (
              <>
                {editable && (
                  <Button size="sm" variant="ghost" icon={Plus} title="Add feature" onClick={onAdd}>
                    Add feature
                  </Button>
                )}
                <Button
                  size="sm"
                  variant="ghost"
                  icon={ArrowDownWideNarrow}
                  title="Sort by priority"
                  aria-pressed={sorted}
                  disabled={frozen}
                  className={cx(sorted && styles.pressed)}
                  onClick={() => setSorted(!sorted)}
                >
                  Sort by priority
                </Button>
              </>
            )
          )
        }
      />
      {error !== null && !working && any && (
        <div className={styles.failure}>
          <GenerationError handle={handle} />
        </div>
      )}
      {any ? (
        <Freezable frozen={frozen && <Progress handle={handle} />} className={styles.content}>
          <div className={styles.page}>
            {view === 'preview' ? (
              <Preview handle={handle} changeRequest={changeRequest} />
            ) : (
              <FeatureTable
                rows={sorted ? byPriority(rows) : rows}
                editable={editable}
                handle={handle}
                onOpen={onOpen}
                empty={
                  view === 'backlog'
                    ? 'Nothing in the backlog. Features you exclude land here.'
                    : 'No features.'
                }
              />
            )}
          </div>
        </Freezable>
      ) : (
        <Middle>
          <Empty handle={handle} onGenerate={onGenerate} />
        </Middle>
      )}
    </Pane>
  )
}

function DocumentState({ handle: { state } }: { handle: LoadedStage02 }) {
  const { product, unsaved } = state
  if (!product) return null
  const word = unsaved ? ' + your changes' : product.approval === 'approved' ? ' · approved' : ' · draft'
  return (
    <Pill mono>
      v{product.currentVersion}
      {word}
    </Pill>
  )
}

function Preview({
  handle: { state },
  changeRequest,
}: {
  handle: LoadedStage02
  changeRequest: ChangeRequest | null
}) {
  const { product, productName, preview, unsaved, uploaded } = state
  const comments = useComments(product)
  const theirs = useApi(
    'pipeline.getArtifactContent',
    product && uploaded && (() => window.plovin!.pipeline.getArtifactContent(product.id)),
    [uploaded && product?.id],
    { asOf: String(product?.currentVersion) },
  )
  if (!product) return null
  if (uploaded && theirs.loading) return <Loading>Loading {productName}…</Loading>
  if (uploaded && theirs.data === null) return <InlineAlert tone="danger">{theirs.error}</InlineAlert>
  const version = product.currentVersion
  return (
    <div className={styles.preview}>
      {unsaved && (
        <InlineAlert tone="info">
          Includes your changes since v{version}. Approving saves it as {productName} v{version + 1}.
        </InlineAlert>
      )}
      <CommentableMarkdown
        artifact={product}
        source={(uploaded ? theirs.data : preview) ?? ''}
        comments={comments}
        changeRequest={changeRequest}
      />
    </div>
  )
}
