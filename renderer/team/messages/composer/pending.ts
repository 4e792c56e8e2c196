/** What waits to go along with the next message of a conversation. Files are uploaded as soon as they are picked. */
import { LARGEST, MOST_ATTACHMENTS } from '../../../../common/limits'
import type { MessageAttachment, PickedFile } from '../../../../main/team/records'
import { ask } from '../../../ui/data'
import { sizeLabel } from '../../../ui/format'
import { keptLists } from '../kept-list'
import { type ComposerItem, newClientId } from '../thread/outbox'

interface PendingItem {
  key: string
  kind: MessageAttachment['kind']
  label: string
  state: 'uploading' | 'ready' | 'error'
  error?: string
  /** Once it is ready. */
  item?: ComposerItem
}

/** When the window is gone, only what was uploaded is left of what was picked in it. */
export const pendingOf = keptLists<PendingItem>('team.attached', items =>
  items.filter(({ state }) => state === 'ready'),
)

/** Said to the user when more were picked than a message can bring along: then none is taken. */
export const TOO_MANY = `Attach at most ${MOST_ATTACHMENTS} items to a message.`

function add(conversationId: string, more: PendingItem[]): boolean {
  const list = pendingOf(conversationId)
  if (list.get().length + more.length > MOST_ATTACHMENTS) return false
  list.change(items => [...items, ...more])
  return true
}

export const addItem = (conversationId: string, item: ComposerItem, label: string) =>
  add(conversationId, [{ key: newClientId(), kind: item.preview.kind, label, state: 'ready', item }])

export function addFiles(conversationId: string, files: readonly PickedFile[]): boolean {
  const picked = files.map(file => {
    const { name, sizeBytes } = file
    const tooLarge = sizeBytes > LARGEST.messageFile
    const item: PendingItem = {
      key: newClientId(),
      kind: 'file',
      label: name,
      state: tooLarge ? 'error' : 'uploading',
      error: tooLarge ? `${name} is larger than ${sizeLabel(LARGEST.messageFile)}.` : undefined,
    }
    return { file, item }
  })
  const list = pendingOf(conversationId)
  const items = picked.map(({ item }) => item)
  if (!add(conversationId, items)) return false
  for (const { file, item } of picked) {
    if (item.state === 'uploading') void upload(list, item, file)
  }
  return true
}

async function upload(
  list: ReturnType<typeof pendingOf>,
  { key }: PendingItem,
  { token, name }: PickedFile,
): Promise<void> {
  const sent = await ask(() => window.plovin!.team.upload(token), `Couldn’t upload ${name}.`)
  const outcome: Partial<PendingItem> = sent.ok
    ? { state: 'ready', item: { input: sent.data, preview: sent.data } }
    : { state: 'error', error: sent.error.message }
  list.change(items => items.map(each => (each.key === key ? { ...each, ...outcome } : each)))
}

export const removeItem = (conversationId: string, key: string) =>
  pendingOf(conversationId).change(items => items.filter(each => each.key !== key))
