/** The right pane: the proposed features as a list to decide on, and as the document that is written from it. */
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

/**
 * The ids of the tabs below. `openTab`, `rows` and the body of the pane all depend on them, so a
 * new view needs a branch in each place that compares `view`.
 */
type View = 'features' | 'preview' | 'backlog'

interface FeaturesPanelProps {
  handle: LoadedStage02
  editable: boolean
  onGenerate: () => void
  onOpen: (row: DecidedFeature) => void
  onAdd: () => void
  /**
   * Not used by the panel itself, just passed on to the preview, where it reaches the commentable
   * document.
   */
  changeRequest: ChangeRequest | null
}

/**
 * Whether there are features decides the layout. With a list, a run freezes it under the progress
 * display, and an error appears above it once nothing is working. Without one, the body is
 * `Empty`, whichever tab was chosen.
 */
export function FeaturesPanel({
  handle,
  editable,
  onGenerate,
  onOpen,
  onAdd,
  changeRequest,
}: FeaturesPanelProps) {
  const { features, working, error, preview, productName } = handle.state
  // What the user last picked, which isn’t necessarily what is shown: a picked tab can become
  // disabled later, for instance when `preview` turns null. Rendering goes by `view` below.
  const [chosenView, setChosenView] = useState<View>('features')
  // Sorting affects the display alone. `byPriority` returns a new array, so switching it off
  // brings back the original order.
  const [isSorted, setSorted] = useState(false)
  const hasFeatures = features.length > 0
  // Without features there is nothing to freeze, and the empty state is shown instead. While
  // frozen, the sort button is disabled too.
  const isFrozen = hasFeatures && working !== null
  const backlogCount = features.length - countIncluded(features)

  // A count of 0 is turned into undefined for the features tab, whereas the backlog tab passes its
  // 0 on.
  const tabs = [
    { id: 'features' as const, label: 'Features', count: features.length || undefined },
    { id: 'preview' as const, label: `${productName} preview`, disabled: preview === null },
    { id: 'backlog' as const, label: 'Backlog', count: backlogCount, disabled: !hasFeatures },
  ]
  const view = openTab(tabs, chosenView)
  // The preview ignores `rows`. For the backlog the filter comes first and the sorting is applied
  // to its result when the table is rendered.
  const rows = view === 'backlog' ? features.filter(({ included }) => !included) : features

  return (
    <Pane aria-label="Features">
      <Tabs
        tabs={tabs}
        value={view}
        onChange={setChosenView}
        label="Feature views"
        className={styles.tabs}
        actions={
          view === 'preview' ? (
            <DocumentState handle={handle} />
          ) : (
            hasFeatures && (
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
                  aria-pressed={isSorted}
                  disabled={isFrozen}
                  className={cx(isSorted && styles.pressed)}
                  onClick={() => setSorted(!isSorted)}
                >
                  Sort by priority
                </Button>
              </>
            )
          )
        }
      />
      {error !== null && !working && hasFeatures && (
        <div className={styles.failure}>
          <GenerationError handle={handle} />
        </div>
      )}
      {hasFeatures ? (
        <Freezable frozen={isFrozen && <Progress handle={handle} />} className={styles.content}>
          <div className={styles.page}>
            {view === 'preview' ? (
              <Preview handle={handle} changeRequest={changeRequest} />
            ) : (
              <FeatureTable
                rows={isSorted ? byPriority(rows) : rows}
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

/** "v3 · approved" */
function DocumentState({ handle: { state } }: { handle: LoadedStage02 }) {
  const { product, unsaved } = state
  if (!product) return null

  // Unsaved changes outrank the approval: an approved v3 with changes reads “v3 + your changes”,
  // because the approval applies to the stored version and not to the edited list.
  function standing() {
    if (unsaved) return ' + your changes'
    // The `?.` is for the type checker: the null check above doesn’t carry over into a hoisted
    // function declaration.
    return product?.approval === 'approved' ? ' · approved' : ' · draft'
  }

  return (
    <Pill mono>
      v{product.currentVersion}
      {standing()}
    </Pill>
  )
}

/**
 * The text has two possible sources: the fetched content of an uploaded document, or the `preview`
 * in the state. The request is made only when a product exists and is an uploaded one, and it
 * depends on the product’s id and version.
 */
function Preview({
  handle: { state },
  changeRequest,
}: {
  handle: LoadedStage02
  changeRequest: ChangeRequest | null
}) {
  const { product, productName, preview, unsaved, uploaded } = state
  // Both hooks must stay above the returns below, even though `product` may still be null here.
  // React would otherwise see a different number of hooks once it arrives.
  const comments = useComments(product)
  // A document that the user has uploaded is shown as it is, and not written from the list.
  const uploadedContent = useApi(
    'pipeline.getArtifactContent',
    product && uploaded && (() => window.plovin!.pipeline.getArtifactContent(product.id)),
    [uploaded && product?.id],
    { asOf: String(product?.currentVersion) },
  )
  if (!product) return null
  // Loading is checked before the data, so that content which is still on its way isn’t reported
  // as an error. Neither check applies to a document written from the list.
  if (uploaded && uploadedContent.loading) return <Loading>Loading {productName}…</Loading>
  if (uploaded && uploadedContent.data === null) {
    return <InlineAlert tone="danger">{uploadedContent.error}</InlineAlert>
  }
  // The stored version, not the one being previewed. With unsaved changes on v3 the notice
  // announces v4 as the version that approving creates.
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
        source={(uploaded ? uploadedContent.data : preview) ?? ''}
        comments={comments}
        changeRequest={changeRequest}
      />
    </div>
  )
}
