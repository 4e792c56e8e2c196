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

interface Word {
  label: string
  tone: ComponentProps<typeof Pill>['tone']
}

const KIND: Record<BacklogKind, Word> = {
  feature: { label: 'Feature', tone: 'accent' },
  feedback: { label: 'Feedback', tone: 'neutral' },
  incident: { label: 'Incident', tone: 'danger' },
}
const KINDS = (Object.keys(KIND) as BacklogKind[]).map(value => ({ value, label: KIND[value].label }))

const STATUS: Record<BacklogItem['status'], Word> = {
  open: { label: 'Open', tone: 'outline' },
  scheduled: { label: 'Scheduled', tone: 'accent' },
  done: { label: 'Done', tone: 'success' },
  dismissed: { label: 'Dismissed', tone: 'neutral' },
}

const SOURCE_NOTE: Partial<Record<BacklogItem['source']['type'], string>> = {
  feature_selection: 'From Features',
  finding: 'From a finding',
  comment: 'From a comment',
}

export function backlogCounts(items: readonly Pick<BacklogItem, 'status'>[]) {
  const count = (wanted: BacklogItem['status']) => items.filter(({ status }) => status === wanted).length
  return { open: count('open'), scheduled: count('scheduled') }
}

interface BacklogDrawerProps {
  projectId: string
  items: readonly BacklogItem[]
  loading: boolean
  error: string | null
  onClose: () => void
  /** The backlog is out of date. */
  onChanged: () => void
}

export function BacklogDrawer({ projectId, items, loading, error, onClose, onChanged }: BacklogDrawerProps) {
  const { open, scheduled } = backlogCounts(items)
  /** Busy with one item, told by its id. */
  const changing = useAction<string>()
  const adding = useAction<'item'>()
  const [refusal, setRefusal] = useState<string | null>(null)
  const { pipeline } = window.plovin!

  /** Tells whether it was done. */
  const take = async (answer: Promise<Result<unknown>>) => {
    setRefusal(null)
    const result = await answer
    if (result.ok) onChanged()
    else setRefusal(result.error.message)
    return result.ok
  }
  const setStatus = (id: string, status: BacklogItem['status']) =>
    take(
      changing.run(
        id,
        () => pipeline.updateBacklogItem(projectId, id, { status }),
        'Couldn’t update the backlog item.',
      ),
    )
  const remove = (id: string) =>
    take(
      changing.run(id, () => pipeline.deleteBacklogItem(projectId, id), 'Couldn’t delete the backlog item.'),
    )
  const add = (input: NewItem) =>
    take(
      adding.run('item', () => pipeline.createBacklogItem(projectId, input), 'Couldn’t add to the backlog.'),
    )

  return (
    <Drawer
      icon={List}
      tone="accent"
      title="Backlog"
      subtitle={`${open} open · ${scheduled} scheduled`}
      onClose={onClose}
      className={styles.drawer}
    >
      {refusal && <InlineAlert tone="danger">{refusal}</InlineAlert>}
      {items.length ? (
        <ul aria-label="Backlog items" className={styles.items}>
          {items.map(item => (
            <Item
              key={item.id}
              item={item}
              busy={changing.busy === item.id}
              onStatus={status => setStatus(item.id, status)}
              onDelete={() => remove(item.id)}
            />
          ))}
        </ul>
      ) : loading ? (
        <Loading>Loading the backlog…</Loading>
      ) : error ? (
        <InlineAlert tone="danger">{error}</InlineAlert>
      ) : (
        <p className={styles.quiet}>
          Nothing in the backlog. Features left out at the Features approval, findings and comments land here
          for the next iteration.
        </p>
      )}
      <AddForm projectId={projectId} busy={adding.busy !== null} onAdd={add} />
    </Drawer>
  )
}

interface ItemProps {
  item: BacklogItem
  busy: boolean
  onStatus: (status: BacklogItem['status']) => void
  onDelete: () => void
}

function Item({ item, busy, onStatus, onDelete }: ItemProps) {
  const { title, description, status, source, createdIteration } = item
  const active = status === 'open' || status === 'scheduled'
  const action = (label: string, name: string, icon: LucideIcon, act: () => void) => (
    <OnlineButton variant="ghost" size="sm" icon={icon} aria-label={name} loading={busy} onClick={act}>
      {label}
    </OnlineButton>
  )
  return (
    <li aria-label={title} data-status={status} className={styles.item}>
      <p title={title} className={styles.title}>
        <Word {...KIND[item.kind]} /> {title}
      </p>
      {description && <p className={styles.description}>{description}</p>}
      <div className={styles.line}>
        <Word {...STATUS[status]} />
        <span className={styles.source}>
          {SOURCE_NOTE[source.type] ?? `Added in iteration ${createdIteration}`}
        </span>
      </div>
      <div className={styles.actions}>
        <StageActionsGuard>
          {active && action('Done', `Mark ${title} done`, Check, () => onStatus('done'))}
          {active && action('Dismiss', `Dismiss ${title}`, X, () => onStatus('dismissed'))}
          {action('Delete', `Delete ${title}`, Trash2, onDelete)}
        </StageActionsGuard>
      </div>
    </li>
  )
}

const Word = ({ label, tone }: Word) => (
  <Pill size="sm" tone={tone}>
    {label}
  </Pill>
)

type NewItem = Pick<BacklogItem, 'kind' | 'title' | 'description'>

interface AddFormProps {
  projectId: string
  busy: boolean
  /** Tells whether it was added. */
  onAdd: (input: NewItem) => Promise<boolean>
}

function AddForm({ projectId, busy, onAdd }: AddFormProps) {
  const [kind, setKind] = useState<BacklogKind>('feature')
  const [title, setTitle] = useDraft(`backlog:${projectId}:title`, '')
  const [description, setDescription] = useDraft(`backlog:${projectId}:description`, '')
  const submit = async (event: FormEvent) => {
    event.preventDefault()
    if (busy || !title.trim()) return
    const added = await onAdd({ kind, title: title.trim(), description: description.trim() || null })
    if (!added) return
    setTitle('')
    setDescription('')
  }
  return (
    <form aria-label="Add to backlog" className={styles.form} onSubmit={submit}>
      <h3 className={styles.formTitle}>Add to backlog</h3>
      <StageActionsGuard className={styles.fields}>
        <SegmentedControl label="Kind" options={KINDS} value={kind} onChange={setKind} />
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
