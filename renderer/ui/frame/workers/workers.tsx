/** What the frame does unseen: it tells others where the user is, and sounds when somebody writes. */
import { useEffect, useRef } from 'react'
import { useLocation } from 'react-router'
import type { PresenceReport } from '../../../../main/team/records'
import { publishEcosystem, useInboxUnread, useProjects } from '../../data'
import { useAuth, useSelectedProject } from '../../session'
import { presenceFor } from './presence'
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

/** Several messages at once make one sound. */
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

/** Keeps the status file, which the maker's other applications read, in step with the work in this workspace. */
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
