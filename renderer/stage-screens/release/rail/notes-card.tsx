/** The card with the release notes: what is new for the people who use the product. An agent drafts them. */
import { Pencil, Plus } from 'lucide-react'
import type { Stage10View } from '../../../../main/stages/release/records'
import { Button, Icon, Loading, PaneSection } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import type { LoadedStage10 } from '../use-stage10'
import { notesLines } from '../words'
import styles from './rail.module.css'

/**
 * The button is missing only while a first draft is being written, when there is nothing to edit
 * yet. During a later draft it stays, because notes exist. An error stands under existing notes;
 * without any, NotesLines shows it in place of the lines.
 */
export function NotesCard({ handle, onEdit }: { handle: LoadedStage10; onEdit: () => void }) {
  const { releaseNotes: notes, draftingNotes, notesError } = handle.state
  // Without notes the version is filtered out and the title is just "Release notes", with no dot
  // after it.
  return (
    <PaneSection
      title={['Release notes', notes?.version].filter(Boolean).join(' · ')}
      aside={
        (notes || !draftingNotes) && (
          <StageActionsGuard allow="canDeploy">
            <Button variant="link" icon={Pencil} disabled={handle.isUnavailable} onClick={onEdit}>
              {notes ? 'Edit' : 'Write'}
            </Button>
          </StageActionsGuard>
        )
      }
    >
      <NotesLines state={handle.state} />
      {notes?.drafted && <p className={styles.drafted}>{notes.drafted}.</p>}
      {notesError && notes && <p className={styles.error}>{notesError}</p>}
    </PaneSection>
  )
}

/**
 * Shows one of three things: the draft under way, a sentence in place of missing lines, or the
 * lines themselves.
 */
function NotesLines({ state }: { state: Stage10View }) {
  const { releaseNotes, draftingNotes, notesError, featuresDoc } = state
  // A draft under way hides the lines of the notes there are, so this has to be checked before
  // they are read.
  if (draftingNotes) {
    return <Loading className={styles.muted}>Drafting from {featuresDoc} and the commits…</Loading>
  }
  // Missing notes are treated as an empty text. The check below goes by the lines and not by the
  // notes, so notes whose text yields no lines also get the sentence.
  const lines = notesLines(releaseNotes?.body ?? '')
  if (!lines.length) return <p className={styles.muted}>{notesError ?? 'No release notes yet.'}</p>
  return (
    <ul aria-label="Release notes lines" className={styles.notes}>
      {lines.map((line, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two lines may be alike
        <li key={index}>
          <Icon icon={Plus} size={13} className={styles.plus} />
          {line}
        </li>
      ))}
    </ul>
  )
}
