// Saves release notes that the user has written or corrected.

import { givenText } from '../../../../common/json'
import { LONGEST } from '../../../../common/limits'
import type { NotesInput } from '../../../core/bridge/release'
import { fail, type Result } from '../../../core/result'
import type { ReleaseNotes } from '../../../deploy/records'
import { call } from '../../../session'
import type { Stage10View } from '../records'
import { store } from '../store'
import { noteDraft, notesPath, readNotes } from './file'

/**
 * Record and notes.json change only after the service has taken the notes, so a refused or failed
 * save leaves both as they were.
 */
export function saveNotes(projectId: string, input: NotesInput): Promise<Result<Stage10View>> {
  const body = givenText(input?.body)
  // A blank version goes out as null: notes may have no number.
  const version = givenText(input?.version) || null
  return store.use(projectId, async record => {
    if (!body) return fail('validation_failed', 'Write at least one line of release notes.')
    if (body.length > LONGEST.releaseNotes) {
      return fail('validation_failed', 'Keep the release notes under 10,000 characters.')
    }
    if (version && version.length > LONGEST.releaseVersion) {
      return fail('validation_failed', 'The version is too long.')
    }

    const saved = await call<ReleaseNotes>('PUT', notesPath(projectId), { version, body })
    if (!saved.ok) return saved
    record.notes = saved.data
    // Notes down the body that the service answered with, since `readNotes` compares exactly that
    // one. This must come first: with the older body still in the file, `readNotes` would set
    // `drafted` to null for changed notes.
    noteDraft(projectId, { drafted: 'Edited in Plovin', body: saved.data.body })
    // This also tells the record who has written them.
    await readNotes(record)
    store.emit(record)
    return store.reply(record)
  })
}
