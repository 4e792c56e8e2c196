/** Stage 01 as its screen sees it, and everything that can be asked of it. */
import type { Result } from '../../../main/core/result'
import type { AnswerItem, DocumentName, Stage01View } from '../../../main/stages/definition/premise/records'
import { ask } from '../../ui/data'
import { type Shown, useStageView } from '../common'
import { unsavedEdit } from './document/open-edit'

export function useStage01(projectId: string) {
  const bridge = () => window.plovin!.stage01
  const { act, submit, ...handle } = useStageView('premise', bridge, projectId)

  /**
   * Saves what the user has changed in the document by hand: it belongs to what they approve or have the agent change.
   * Answers false when it couldn’t be saved. `quiet`: the screen doesn’t wait for it.
   */
  async function saveEdit({ quiet = false } = {}): Promise<boolean> {
    const edit = handle.state && unsavedEdit(projectId, handle.state.phase)
    if (!edit) return true
    const wasSaved = await act(
      async () => {
        const answer = await bridge().editDocument(projectId, edit.doc, edit.text, edit.etag)
        const isUnchanged = !answer.ok && answer.error.code === 'unchanged'
        return isUnchanged ? bridge().state(projectId) : answer
      },
      { quiet },
    )
    if (wasSaved) edit.forget()
    return wasSaved
  }
  const afterSaving = async (request: () => Promise<Result<Stage01View>>) =>
    (await saveEdit()) && act(request)

  return {
    ...handle,
    /** For an approval. It names what the user sees, so what they have typed is saved before. */
    markOnScreen() {
      void saveEdit({ quiet: true })
      return handle.markOnScreen()
    },
    start: () => act(() => bridge().start(projectId)),
    reply: (text: string) => afterSaving(() => bridge().reply(projectId, text)),
    answer: (answers: AnswerItem[]) => afterSaving(() => bridge().answer(projectId, answers)),
    /** Approvals send the mark of what the user saw, and are refused when there is something newer. */
    approveBrainstorm: (mark: string) => act(() => bridge().approveBrainstorm(projectId, mark)),
    requestChanges: (feedback: string) => afterSaving(() => bridge().requestChanges(projectId, feedback)),
    retry: () => act(() => bridge().retry(projectId)),
    approve: (mark: string) => act(() => bridge().approve(projectId, mark)),
    cancel: () => void bridge().cancel(projectId),
    openEditor: (file: DocumentName) =>
      ask(() => bridge().openEditor(projectId, file), `Couldn’t open ${file}.`),
    /** Answers with the refusal, for the editor to show, or with null. */
    editDocument: (file: DocumentName, content: string, etag: string | null) =>
      submit(() => bridge().editDocument(projectId, file, content, etag)),
  }
}

export type LoadedStage01 = Shown<ReturnType<typeof useStage01>>
