/** Leads from a notice, on the desktop or in the inbox, to what it is about, also when that is in another workspace. */
import { useEffect, useEffectEvent, useState } from 'react'
import { useNavigate } from 'react-router'
import type { StageKind } from '../../../../main/session/records'
import type { InboxTarget } from '../../../../main/team/records'
import { useProjects } from '../../data'
import { type OpenedNotice, openedNotice } from '../../data/opened-notice'
import { useShared } from '../../data/shared-value'
import { conversationPath, stagePath } from '../../format'
import { Toast } from '../../kit'
import { useSelectedProject, useWorkspace } from '../../session'

/**
 * Takes clicks on desktop notices into the shared `openedNotice`, and opens whatever notice stands
 * there. One effect subscribes and only stores; the other reacts to the stored value, so a notice
 * set elsewhere takes the same path. If it belongs to another workspace, that is switched to
 * first, and the notice stays stored until it can be opened there. A refused switch shows as a
 * toast and drops the notice.
 */
export function NotificationClicks() {
  const notice = useShared(openedNotice)
  const { me, switchWorkspace } = useWorkspace()
  const [refusal, setRefusal] = useState<string | null>(null)
  const openTarget = useOpenTarget()

  useEffect(() => {
    const notifications = window.plovin?.notifications
    if (!notifications) return
    // The handlers only store, so they depend on nothing from a render and can be subscribed once.
    // Absent fields become null, as the stored target has them.
    const stops = [
      notifications.onOpenStage(({ workspaceId = null, projectName, repository, stageKind, ...stage }) =>
        openedNotice.set({
          open: {
            type: 'stage',
            ...stage,
            projectName: projectName ?? null,
            repository: repository ?? null,
            stageKind: stageKind ?? null,
          },
          workspaceId,
        }),
      ),
      notifications.onOpenConversation(({ workspaceId = null, conversationId }) =>
        openedNotice.set({ open: { type: 'conversation', conversationId }, workspaceId }),
      ),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [])

  // An effect event sees the latest `me`, `switchWorkspace` and `openTarget` without being a
  // dependency. Otherwise the effect below would run again for the same notice when, say, the
  // projects load.
  const open = useEffectEvent(
    async ({ open: target, workspaceId }: OpenedNotice, isCurrent: () => boolean) => {
      setRefusal(null)
      // A notice without a workspace is opened in the current one.
      if (workspaceId && workspaceId !== me?.workspace?.id) {
        const switched = await switchWorkspace(workspaceId)
        // After the switch there is a new frame, and its `NotificationClicks` opens the notice.
        if (switched.ok || !isCurrent()) return
        setRefusal(switched.error.message)
      } else {
        openTarget(target)
      }
      // Reached after opening or a refusal, not after a successful switch, which returns above and
      // leaves the notice stored. Emptying the value lets the same notice be opened again later.
      openedNotice.set(null)
    },
  )
  useEffect(() => {
    if (!notice) return
    // Belongs to this run of the effect. If a newer notice arrives during a switch, the refusal of
    // the older one must neither show nor empty the shared value, which holds the newer one by
    // then.
    let isCurrentNotice = true
    void open(notice, () => isCurrentNotice)
    return () => {
      isCurrentNotice = false
    }
  }, [notice])

  return (
    refusal && (
      <Toast tone="danger" onClose={() => setRefusal(null)}>
        {refusal}
      </Toast>
    )
  )
}

/** Opens what a notice in this workspace is about: a stage, a conversation, or any other screen. */
function useOpenTarget() {
  const navigate = useNavigate()
  const { selected, select } = useSelectedProject()
  const { projects } = useProjects()
  return (target: InboxTarget) => {
    if (target.type === 'route') return void navigate(target.href)
    if (target.type === 'conversation') return void navigate(conversationPath(target.conversationId))
    const { projectId: id, stageNumber: number, stageKind } = target
    const card = projects.find(project => project.id === id)
    // The notice's own name comes first, then the loaded card's, then the selection's, if it is
    // the same project. With none of them the selection stays as it is, and only the address
    // changes.
    const name = target.projectName || card?.name || (selected?.id === id && selected.name)
    if (name) select({ id, name, repo: target.repository || card?.repository || '' })
    // Comes after `select`, so the stage's screen opens with its project selected.
    void navigate(stagePath({ number, kind: stageKind as StageKind | null }))
  }
}
