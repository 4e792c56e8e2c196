/** What the next iterations are to take up: to look through, to settle, and to add to. */
import { Check, List, type LucideIcon, Plus, Trash2, X } from 'lucide-react'
import { type ComponentProps, type FormEvent, useState } from 'react'
import { LONGEST } from '../../../../common/limits'
import type { Result } from '../../../../main/core/result'
import type { BacklogItem, BacklogKind } from '../../../../main/session/records'
import { useAction, useDraft } from '../../../ui/data'
import { Drawer, Field, InlineAlert, Input, Loading, Pill, SegmentedControl, Textarea } from '../../../ui/kit'
import { OnlineButton, StageActionsGuard } from '../../../ui/session'
import styles from './backlog-drawer.module.css'

interface PillLook {
  label: string
  tone: ComponentProps<typeof Pill>['tone']
}

/**
 * As a full record, it has to name each kind before the code type-checks. The order of its keys is
 * also the order of the choices in the form.
 */
const KIND: Record<BacklogKind, PillLook> = {
  feature: { label: 'Feature', tone: 'accent' },
  feedback: { label: 'Feedback', tone: 'neutral' },
  incident: { label: 'Incident', tone: 'danger' },
}
/**
 * `Object.keys` is typed as returning plain strings, hence the cast.
 */
const KIND_OPTIONS = (Object.keys(KIND) as BacklogKind[]).map(value => ({ value, label: KIND[value].label }))

const STATUS: Record<BacklogItem['status'], PillLook> = {
  open: { label: 'Open', tone: 'outline' },
  scheduled: { label: 'Scheduled', tone: 'accent' },
  done: { label: 'Done', tone: 'success' },
  dismissed: { label: 'Dismissed', tone: 'neutral' },
}

/**
 * Partial on purpose: for a source without a note, the row names the iteration in which the item
 * was added.
 */
const SOURCE_NOTE: Partial<Record<BacklogItem['source']['type'], string>> = {
  feature_selection: 'From Features',
  finding: 'From a finding',
  comment: 'From a comment',
}

/**
 * Items that are done or dismissed count in neither number: two open, one scheduled and one done
 * give 2 and 1.
 */
export function backlogCounts(items: readonly Pick<BacklogItem, 'status'>[]) {
  return {
    open: items.filter(({ status }) => status === 'open').length,
    scheduled: items.filter(({ status }) => status === 'scheduled').length,
  }
}

interface BacklogDrawerProps {
  projectId: string
  items: readonly BacklogItem[]
  loading: boolean
  error: string | null
  onClose: () => void
  /** Has to load the backlog again. */
  onChanged: () => void
}

/**
 * The drawer keeps no copy of the items. A change goes to the main process, then `onChanged` has
 * the parent load them again, and the list follows once new `items` come in.
 */
export function BacklogDrawer({ projectId, items, loading, error, onClose, onChanged }: BacklogDrawerProps) {
  const { open, scheduled } = backlogCounts(items)
  const { pipeline } = window.plovin!
  // Its `busy` is the id of the item that is being changed.
  const changing = useAction<string>()
  // Apart from `changing`, so that adding an item doesn't show a row as busy, nor a row's change
  // the form.
  const adding = useAction<'item'>()
  // One message for all three kinds of change; the next change clears it.
  const [refusal, setRefusal] = useState<string | null>(null)

  /** Loads the backlog again after a change, or shows why it was refused. Answers whether it was made. */
  const follow = async (change: Promise<Result<unknown>>) => {
    // The request is already under way here, since callers pass its promise. Clearing before the
    // wait keeps an old refusal from standing beside a new attempt.
    setRefusal(null)
    const result = await change
    if (result.ok) onChanged()
    else setRefusal(result.error.message)
    // The form needs this answer to know whether it may clear its fields; the rows ignore it.
    return result.ok
  }

  // The item's id is the key of the action, so only the row whose id equals `changing.busy` shows
  // its buttons as loading.
  const setStatus = (id: string, status: BacklogItem['status']) =>
    follow(
      changing.run(
        id,
        () => pipeline.updateBacklogItem(projectId, id, { status }),
        'Couldn’t update the backlog item.',
      ),
    )
  const remove = (id: string) =>
    follow(
      changing.run(id, () => pipeline.deleteBacklogItem(projectId, id), 'Couldn’t delete the backlog item.'),
    )
  // There is no id yet, so a fixed key marks the form as busy.
  const add = (input: NewItem) =>
    follow(
      adding.run('item', () => pipeline.createBacklogItem(projectId, input), 'Couldn’t add to the backlog.'),
    )

  return (
    <Drawer
      icon={List}
      tone="accent"
      title="Backlog"
      subtitle={`${open} open · ${scheduled} scheduled`}
      onClose={onClose}
      // In a small window it lies under the loop: with the focus, it comes into sight.
      ref={takeFocus}
      tabIndex={-1}
      className={styles.drawer}
    >
      {refusal && <InlineAlert tone="danger">{refusal}</InlineAlert>}
      {items.length ? (
        <ul aria-label="Backlog items" className={styles.items}>
          {items.map(item => (
            <BacklogRow
              key={item.id}
              item={item}
              busy={changing.busy === item.id}
              onStatus={status => setStatus(item.id, status)}
              onDelete={() => remove(item.id)}
            />
          ))}
        </ul>
      ) : (
        <NoItems loading={loading} error={error} />
      )}
      <AddForm projectId={projectId} busy={adding.busy !== null} onAdd={add} />
    </Drawer>
  )
}

/**
 * Declared outside the component so that it stays the same function between renders. React calls a
 * ref callback again whenever its identity changes, so an inline one would pull the focus out of
 * the form's fields at each render. On unmount it gets null, hence the `?.`.
 */
const takeFocus = (drawer: HTMLElement | null) => drawer?.focus()

/**
 * Stands in only for an empty list, so items already on show stay there during a reload. Loading
 * goes before the error, and the hint about an empty backlog comes only when neither applies.
 */
function NoItems({ loading, error }: Pick<BacklogDrawerProps, 'loading' | 'error'>) {
  if (loading) return <Loading>Loading the backlog…</Loading>
  if (error) return <InlineAlert tone="danger">{error}</InlineAlert>
  return (
    <p className={styles.quiet}>
      Nothing in the backlog. Features left out at the Features approval, findings and comments land here for
      the next iteration.
    </p>
  )
}

interface BacklogRowProps {
  item: BacklogItem
  busy: boolean
  onStatus: (status: BacklogItem['status']) => void
  onDelete: () => void
}

function BacklogRow({ item, busy, onStatus, onDelete }: BacklogRowProps) {
  const { title, description, status, source, createdIteration } = item
  // Only these two can still be settled. A done or dismissed item keeps just its Delete button.
  const isPending = status === 'open' || status === 'scheduled'
  // The accessible name carries the item's title, since the visible label is the same in every
  // row. `busy` belongs to the whole row, so all of its buttons show as loading together.
  const actionButton = (label: string, accessibleName: string, icon: LucideIcon, onClick: () => void) => (
    <OnlineButton
      variant="ghost"
      size="sm"
      icon={icon}
      aria-label={accessibleName}
      loading={busy}
      onClick={onClick}
    >
      {label}
    </OnlineButton>
  )
  return (
    <li aria-label={title} data-status={status} className={styles.item}>
      <p title={title} className={styles.title}>
        <SmallPill {...KIND[item.kind]} /> {title}
      </p>
      {description && <p className={styles.description}>{description}</p>}
      <div className={styles.line}>
        <SmallPill {...STATUS[status]} />
        <span className={styles.source}>
          {SOURCE_NOTE[source.type] ?? `Added in iteration ${createdIteration}`}
        </span>
      </div>
      <div className={styles.actions}>
        <StageActionsGuard>
          {isPending && actionButton('Done', `Mark ${title} done`, Check, () => onStatus('done'))}
          {isPending && actionButton('Dismiss', `Dismiss ${title}`, X, () => onStatus('dismissed'))}
          {actionButton('Delete', `Delete ${title}`, Trash2, onDelete)}
        </StageActionsGuard>
      </div>
    </li>
  )
}

const SmallPill = ({ label, tone }: PillLook) => (
  <Pill size="sm" tone={tone}>
    {label}
  </Pill>
)

type NewItem = Pick<BacklogItem, 'kind' | 'title' | 'description'>

interface AddFormProps {
  projectId: string
  busy: boolean
  /** Answers whether the item was added. */
  onAdd: (input: NewItem) => Promise<boolean>
}

function AddForm({ projectId, busy, onAdd }: AddFormProps) {
  const [kind, setKind] = useState<BacklogKind>('feature')
  // The key has the project's id in it, so text begun for one project doesn't turn up in another's
  // form. The kind is plain state and begins as a feature each time the form mounts.
  const [title, setTitle] = useDraft(`backlog:${projectId}:title`, '')
  const [description, setDescription] = useDraft(`backlog:${projectId}:description`, '')

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    // The button's own state isn't relied on here: the handler itself turns away a second submit
    // during the first, and a title of nothing but spaces.
    if (busy || !title.trim()) return
    // Both texts go out trimmed: a title of ' Tide map ' is sent as 'Tide map', and a description
    // of only spaces as null.
    const added = await onAdd({ kind, title: title.trim(), description: description.trim() || null })
    // After a refusal the fields keep their text, so that it can be sent again.
    if (!added) return
    // The chosen kind stays, which suits adding several items of one kind in a row.
    setTitle('')
    setDescription('')
  }

  return (
    <form aria-label="Add to backlog" className={styles.form} onSubmit={submit}>
      <h3 className={styles.formTitle}>Add to backlog</h3>
      <StageActionsGuard className={styles.fields}>
        <SegmentedControl label="Kind" options={KIND_OPTIONS} value={kind} onChange={setKind} />
        <Field label="Title">
          <Input
            value={title}
            maxLength={LONGEST.backlogTitle}
            placeholder="What goes into the next iteration"
            onChange={event => setTitle(event.target.value)}
          />
        </Field>
        <Field label="Description" hint="Optional">
          <Textarea
            rows={3}
            value={description}
            placeholder="Why, and what it should do"
            onChange={event => setDescription(event.target.value)}
          />
        </Field>
        <OnlineButton type="submit" variant="primary" icon={Plus} loading={busy} disabled={!title.trim()}>
          Add to backlog
        </OnlineButton>
      </StageActionsGuard>
    </form>
  )
}
