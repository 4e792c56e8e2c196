/** The attachments of the next message in each conversation. Files are uploaded as soon as they are picked. */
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
  /** Undefined until the state is "ready". */
  item?: ComposerItem
}

/** After a reload of the window, uploads that hadn't ended are gone. */
export const pendingOf = keptLists<PendingItem>('team.attached', items =>
  items.filter(({ state }) => state === 'ready'),
)

/** Said when the user picks more than a message can have. Then none of them is attached. */
export const TOO_MANY = `Attach at most ${MOST_ATTACHMENTS} items to a message.`

/** Answers false, and adds nothing, if the message would have too many attachments. */
function add(conversationId: string, newItems: PendingItem[]): boolean {
  const list = pendingOf(conversationId)
  if (list.get().length + newItems.length > MOST_ATTACHMENTS) return false
  list.change(items => [...items, ...newItems])
  return true
}

export const addItem = (conversationId: string, item: ComposerItem, label: string) =>
  add(conversationId, [{ key: newClientId(), kind: item.preview.kind, label, state: 'ready', item }])

export function addFiles(conversationId: string, files: readonly PickedFile[]): boolean {
  const picked = files.map(file => {
    const { name, sizeBytes } = file
    const isTooLarge = sizeBytes > LARGEST.messageFile
    const item: PendingItem = {
      key: newClientId(),
      kind: 'file',
      label: name,
      state: isTooLarge ? 'error' : 'uploading',
      error: isTooLarge ? `${name} is larger than ${sizeLabel(LARGEST.messageFile)}.` : undefined,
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
  const uploaded = await ask(() => window.plovin!.team.upload(token), `Couldn’t upload ${name}.`)
  const outcome: Partial<PendingItem> = uploaded.ok
    ? { state: 'ready', item: { input: uploaded.data, preview: uploaded.data } }
    : { state: 'error', error: uploaded.error.message }
  list.change(items => items.map(each => (each.key === key ? { ...each, ...outcome } : each)))
}

export const removeItem = (conversationId: string, key: string) =>
  pendingOf(conversationId).change(items => items.filter(each => each.key !== key))
