// Notices on the desktop, and what a press on one opens.

import { pushTo } from '../../core/bridge/handlers'
import { NotificationsChannels } from '../../core/bridge/notifications'
import { messageOf } from '../../core/result'
import { shell } from '../../core/shell'
import { bringForward } from '../../core/window'
import type { StageKind } from '../../session/records'
import type { Notice } from '../../shell/types'
import type { InboxItem, InboxTarget } from '../records'

const MAX_KEPT = 20

interface DesktopMessage {
  title: string
  body: string
  silent?: boolean
}

const UNSUPPORTED = {
  stage: 'System notifications aren’t available here; pipeline stage completions won’t be announced.',
  conversation: 'System notifications aren’t available here; team messages won’t be announced.',
  route: 'System notifications aren’t available here; the inbox has what they would say.',
}

const aboutTarget = (target: InboxTarget): string => {
  if (target.type === 'stage') return `stage ${target.stageNumber}`
  return target.type === 'conversation' ? `conversation ${target.conversationId}` : target.href
}

const log = (line: string) => console.warn(`[plovin] ${line}`)

/** Those that may still be pressed: without somebody who holds them, they would be forgotten. */
const shown = new Set<Notice>()
const reported = new Set<InboxTarget['type']>()

const isSupported = (): boolean => {
  try {
    return shell().notices.isSupported()
  } catch {
    return false
  }
}

/** False: the system shows none. */
export function showOnDesktop(
  message: DesktopMessage,
  item: Pick<InboxItem, 'open' | 'workspaceId'>,
): boolean {
  const target = item.open
  const about = aboutTarget(target)
  if (!isSupported()) {
    if (!reported.has(target.type)) log(UNSUPPORTED[target.type])
    reported.add(target.type)
    return false
  }
  let notice: Notice | null = null
  try {
    const made = shell().notices.create(message)
    notice = made
    made.on('click', () => {
      shown.delete(made)
      bringTo(item).catch(error => log(`Couldn’t open ${about} from its notification: ${messageOf(error)}`))
    })
    made.on('close', () => shown.delete(made))
    made.on('failed', error => {
      shown.delete(made)
      log(`The system refused the notification for ${about}: ${error || 'unknown error'}`)
    })
    shown.add(made)
    for (const oldest of [...shown].slice(0, -MAX_KEPT)) shown.delete(oldest)
    made.show()
    return true
  } catch (error) {
    if (notice) shown.delete(notice)
    log(`Couldn’t show the notification for ${about}: ${messageOf(error)}`)
    return false
  }
}

/** Brings the window forward, and a stage or a conversation into it. Other screens are opened from the inbox. */
async function bringTo({
  open: target,
  workspaceId,
}: Pick<InboxItem, 'open' | 'workspaceId'>): Promise<void> {
  const window = await bringForward()
  if (!window?.isAlive()) return
  const place = workspaceId ? { workspaceId } : {}
  if (target.type === 'conversation') {
    const { conversationId } = target
    pushTo(window, NotificationsChannels.openConversation, { conversationId, ...place })
  } else if (target.type === 'stage') {
    const { projectId, projectName, repository, stageNumber, stageKind } = target
    pushTo(window, NotificationsChannels.openStage, {
      projectId,
      stageNumber,
      ...place,
      ...(projectName && { projectName }),
      ...(repository && { repository }),
      ...(stageKind && { stageKind: stageKind as StageKind }),
    })
  }
}
