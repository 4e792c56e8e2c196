/** Stage 01 as its screen sees it, and everything that can be asked of it. */
import type { Failure, Result } from '../../../main/core/result'
import type {
  AnswerItem,
  DocumentName,
  EditorDocument,
  Stage01View,
} from '../../../main/stages/definition/premise/records'
import { ask } from '../../ui/data'
import { type Shown, type StageHandle, useStageView } from '../common'
import { unsavedEdit } from './document/open-edit'

interface Stage01Handle extends StageHandle<Stage01View> {
  start: () => Promise<boolean>
  reply: (text: string) => Promise<boolean>
  answer: (answers: AnswerItem[]) => Promise<boolean>
  /** Both approve what the mark stands for. */
  approveBrainstorm: (mark: string) => Promise<boolean>
  requestChanges: (feedback: string) => Promise<boolean>
  retry: () => Promise<boolean>
  approve: (mark: string) => Promise<boolean>
  cancel: () => void
  openEditor: (file: DocumentName) => Promise<Result<EditorDocument>>
  /** Why it wasn’t saved, for the editor to show; else null. */
  editDocument: (file: DocumentName, content: string, etag: string | null) => Promise<Failure | null>
}

export function useStage01(projectId: string): Stage01Handle {
  const bridge = () => window.plovin!.stage01
  const { act, submit, ...handle } = useStageView('premise', bridge, projectId)
  /** What the user has changed by hand is part of what they approve, or have the agent change. */
  async function saveEdit(quiet = false): Promise<boolean> {
    const edit = handle.state && unsavedEdit(projectId, handle.state.phase)
    if (!edit) return true
    const saved = await act(async () => {
      const answer = await bridge().editDocument(projectId, edit.doc, edit.text, edit.etag)
      return !answer.ok && answer.error.code === 'unchanged' ? bridge().state(projectId) : answer
    }, quiet)
    if (saved) edit.saved()
    return saved
  }
  const ofEdited = async (request: () => Promise<Result<Stage01View>>) => (await saveEdit()) && act(request)
  return {
    ...handle,
    markShown() {
      void saveEdit(true)
      return handle.markShown()
    },
    start: () => act(() => bridge().start(projectId)),
    reply: text => ofEdited(() => bridge().reply(projectId, text)),
    answer: answers => ofEdited(() => bridge().answer(projectId, answers)),
    approveBrainstorm: mark => act(() => bridge().approveBrainstorm(projectId, mark)),
    requestChanges: feedback => ofEdited(() => bridge().requestChanges(projectId, feedback)),
    retry: () => act(() => bridge().retry(projectId)),
    approve: mark => act(() => bridge().approve(projectId, mark)),
    cancel: () => void bridge().cancel(projectId),
    openEditor: file => ask(() => bridge().openEditor(projectId, file), `Couldn’t open ${file}.`),
    editDocument: (file, content, etag) =>
      submit(() => bridge().editDocument(projectId, file, content, etag)),
  }
}

export type LoadedStage01 = Shown<Stage01Handle>
