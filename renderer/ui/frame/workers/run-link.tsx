/**
 * Opens the run that a link has asked for. The link is held outside the frame: the run may be in another workspace,
 * and switching to it builds the frame anew.
 *
 * Such links stand in the status file for the maker’s other applications, whose texts are Portuguese, and so are these notices.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { useNavigate } from 'react-router'
import type { RunLink } from '../../../../main/session/links/parse'
import { settle, useLater } from '../../data'
import { sharedValue, useShared } from '../../data/shared-value'
import { pad2, stagePath } from '../../format'
import { Toast } from '../../kit'
import { useSelectedProject, useWorkspace } from '../../session'

const NOTICE_MS = 8000

const NO_ACCESS = 'Você não tem acesso a esse workspace, ou ele não está disponível.'
const NO_RUN = 'Não foi possível abrir essa execução. Ela pode ter sido removida ou você não tem acesso.'
const NO_PROJECT = 'Não foi possível abrir o projeto dessa execução.'

interface Notice {
  tone: 'danger' | 'info'
  text: string
}

/** The link that is still to be opened. */
const pendingLink = sharedValue<RunLink | null>(null)

export function RunDeepLink() {
  const link = useShared(pendingLink)
  const { me, switchWorkspace } = useWorkspace()
  const { select } = useSelectedProject()
  const navigate = useNavigate()
  const [notice, setNotice] = useState<Notice | null>(null)

  useEffect(() => {
    const links = window.plovin?.deepLinks
    if (!links) return
    const take = () => {
      links.takePendingRun().then(
        pending => pending && pendingLink.set(pending),
        () => {},
      )
    }
    take()
    return links.onRun(take)
  }, [])

  const open = useEffectEvent(async ({ runId, workspaceId }: RunLink, isCurrent: () => boolean) => {
    const finish = (tone: Notice['tone'], text: string) => {
      pendingLink.set(null)
      setNotice({ tone, text })
    }
    if (workspaceId !== me?.workspace?.id) {
      const switched = await switchWorkspace(workspaceId)
      // After the switch there is a new frame, and its `RunDeepLink` opens the link.
      if (switched.ok || !isCurrent()) return
      const { code, message } = switched.error
      return finish('danger', code === 'work_running' ? message : NO_ACCESS)
    }

    const { pipeline } = window.plovin!
    const run = await settle(() => pipeline.getRun(runId))
    if (!isCurrent()) return
    if (!run.ok) return finish('danger', NO_RUN)
    const opened = await settle(() => pipeline.getProject(run.data.projectId))
    if (!isCurrent()) return
    if (!opened.ok) return finish('danger', NO_PROJECT)

    const { id, name, facts, stages } = opened.data
    const number = run.data.stageNumber
    select({ id, name, repo: facts.repository ?? '' })
    finish('info', `Abriu a execução do estágio ${pad2(number)} · ${name}.`)
    await navigate(stagePath(stages.find(stage => stage.number === number)))
  })
  useEffect(() => {
    if (!link) return
    let isCurrentLink = true
    void open(link, () => isCurrentLink)
    return () => {
      isCurrentLink = false
    }
  }, [link])

  useLater(notice, NOTICE_MS, () => setNotice(null))

  return (
    notice && (
      <Toast tone={notice.tone} onClose={() => setNotice(null)}>
        {notice.text}
      </Toast>
    )
  )
}
