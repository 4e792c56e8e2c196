/** What the frame does unseen: it tells others where the user is, and follows the presses on notices. */
import { useEffect, useEffectEvent, useRef } from 'react'
import { useLocation, useNavigate } from 'react-router'
import type { StageNoticeTarget } from '../../../../main/team/records'
import { publishEcosystem, useInboxUnread, useProjects } from '../../data'
import { conversationPath, stagePath } from '../../format'
import { useAuth, useSelectedProject } from '../../session'
import { type PresenceReport, presenceFor } from './presence'
import { publicStatus } from './public-status'
import messageSound from './team-message.wav'

const reportPresence = (report: PresenceReport | null) => {
  window.plovin?.team.reportPresence(report).catch(() => {})
}

export function PresenceReporter() {
  const { pathname } = useLocation()
  const { selected } = useSelectedProject()
  const { projects } = useProjects()
  const last = useRef<PresenceReport>(null)
  useEffect(() => {
    last.current = presenceFor(pathname, selected, projects, last.current)
    reportPresence(last.current)
  }, [pathname, selected, projects])
  useEffect(() => () => reportPresence(null), [])
  return null
}

const SOUND_GAP_MS = 2000

export function TeamMessageSound() {
  useEffect(() => {
    const notifications = window.plovin?.notifications
    if (!notifications) return
    const sound = new Audio(messageSound)
    let playedAt = Number.NEGATIVE_INFINITY
    const stop = notifications.onTeamMessage(() => {
      const now = performance.now()
      if (now - playedAt < SOUND_GAP_MS) return
      playedAt = now
      sound.currentTime = 0
      sound.play().catch(() => {})
    })
    return () => {
      stop()
      sound.pause()
    }
  }, [])
  return null
}

export function EcosystemPublisher() {
  const { user } = useAuth()
  const { projects } = useProjects()
  const unread = useInboxUnread()
  const maintenance = user?.accountType === 'maintenance'
  useEffect(() => {
    publishEcosystem(publicStatus({ projects, unread, maintenance }))
  }, [projects, unread, maintenance])
  return null
}

export function NotificationClicks() {
  const navigate = useNavigate()
  const { selected, select } = useSelectedProject()
  const { projects } = useProjects()

  const openStage = useEffectEvent((target: StageNoticeTarget) => {
    const { projectId: id, stageNumber: number, stageKind: kind } = target
    const card = projects.find(project => project.id === id)
    const name = target.projectName || card?.name || (selected?.id === id && selected.name)
    if (name) select({ id, name, repo: target.repository || card?.repository || '' })
    void navigate(stagePath({ number, kind }))
  })
  const openConversation = useEffectEvent((id: string) => {
    void navigate(conversationPath(id))
  })
  useEffect(() => {
    const notifications = window.plovin?.notifications
    if (!notifications) return
    const stops = [
      notifications.onOpenStage(target => openStage(target)),
      notifications.onOpenConversation(({ conversationId }) => openConversation(conversationId)),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [])
  return null
}
