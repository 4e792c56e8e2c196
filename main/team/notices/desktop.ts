// Shows notices on the desktop, and opens what they are about when somebody clicks on them.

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

/** The notices that may still be clicked on. They are kept here because their listeners would otherwise be removed from memory. */
const openNotices = new Set<Notice>()
/** Kinds of notices for which the log says already that the system shows none: once is enough. */
const reportedTypes = new Set<InboxTarget['type']>()

const isSupported = (): boolean => {
  try {
    return shell().notices.isSupported()
  } catch {
    return false
  }
}

/** Answers whether the system shows the notice. */
export function showOnDesktop(
  message: DesktopMessage,
  item: Pick<InboxItem, 'open' | 'workspaceId'>,
): boolean {
  const target = item.open
  const about = aboutTarget(target)
  if (!isSupported()) {
    if (!reportedTypes.has(target.type)) log(UNSUPPORTED[target.type])
    reportedTypes.add(target.type)
    return false
  }
  let notice: Notice | null = null
  try {
    const newNotice = shell().notices.create(message)
    notice = newNotice
    newNotice.on('click', () => {
      openNotices.delete(newNotice)
      bringTo(item).catch(error => log(`Couldn’t open ${about} from its notification: ${messageOf(error)}`))
    })
    newNotice.on('close', () => openNotices.delete(newNotice))
    newNotice.on('failed', error => {
      openNotices.delete(newNotice)
      log(`The system refused the notification for ${about}: ${error || 'unknown error'}`)
    })
    openNotices.add(newNotice)
    for (const oldest of [...openNotices].slice(0, -MAX_KEPT)) openNotices.delete(oldest)
    newNotice.show()
    return true
  } catch (error) {
    if (notice) openNotices.delete(notice)
    log(`Couldn’t show the notification for ${about}: ${messageOf(error)}`)
    return false
  }
}

/** Brings the window to the front, and opens the stage or the conversation there. Other screens are opened from the inbox. */
async function bringTo({
  open: target,
  workspaceId,
}: Pick<InboxItem, 'open' | 'workspaceId'>): Promise<void> {
  const window = await bringForward()
  if (!window?.isAlive()) return
  const workspace = workspaceId ? { workspaceId } : {}
  if (target.type === 'conversation') {
    const { conversationId } = target
    pushTo(window, NotificationsChannels.openConversation, { conversationId, ...workspace })
  } else if (target.type === 'stage') {
    const { projectId, projectName, repository, stageNumber, stageKind } = target
    pushTo(window, NotificationsChannels.openStage, {
      projectId,
      stageNumber,
      ...workspace,
      ...(projectName && { projectName }),
      ...(repository && { repository }),
      ...(stageKind && { stageKind: stageKind as StageKind }),
    })
  }
}
