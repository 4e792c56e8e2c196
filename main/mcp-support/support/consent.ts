// Asks the user whether support may read the files of their projects. No file is shared before they have clicked on "Allow" in this
// dialog.

import { basename } from 'node:path'
import { fail, ok, type Result } from '../../core/result'
import { shell } from '../../core/shell'
import { inTime } from '../../core/time-limit'
import { bringForward } from '../../core/window'
import { listProjects } from '../../session'
import type { CodeCandidate, SharedProject } from '../records'
import { localCheckouts } from './code/checkouts'

/**
 * The names only make the question easier to read, so a slow list of projects may hold it up for
 * five seconds at most.
 */
const NAMES_TIMEOUT_MS = 5000

const BLOCKED_TEXT =
  'Always blocked: .env files (except examples), keys and certificates (.pem, .key, id_rsa…), the .git folder, and credential files (.npmrc, .netrc, .pgpass, cloud, Kubernetes and Docker credentials, Terraform state).'
const HIDDEN_TEXT =
  'Known secret formats (tokens, API keys, private keys) are hidden from what is sent, but a password or key written in the code in an unusual format may not be detected.'
const RECIPIENTS_TEXT =
  'What support reads goes into the Plovin support person’s conversation and to the AI provider their assistant uses. You can stop sharing at any time.'
const ACCESS_TEXT =
  'During this session, Plovin support can list, read and search the files in these folders and see their git status, history and diffs. Nothing is changed.'

const BUTTONS = ['Allow', 'Cancel']
/**
 * The dialog answers with the index of the clicked button, so both numbers are taken from the
 * list: here 0 and 1. A label has to be changed in both places, as `indexOf` gives -1 for an
 * unknown one.
 */
const ALLOW = BUTTONS.indexOf('Allow')
const CANCEL = BUTTONS.indexOf('Cancel')

export async function codeCandidates(): Promise<CodeCandidate[]> {
  const checkouts = await localCheckouts()
  if (!checkouts.length) return []
  const listed = await inTime(NAMES_TIMEOUT_MS, listProjects())
  const names = new Map(listed?.ok ? listed.data.map(({ id, name }) => [id, name]) : [])
  // `||` also replaces an empty name with the folder's name, which every project gets when the
  // names are late or fail to load. Equal names are sorted by folder, so their order is fixed.
  return checkouts
    .map(({ projectId, path, root }) => ({ projectId, name: names.get(projectId) || basename(path), root }))
    .sort((one, other) => one.name.localeCompare(other.name) || one.root.localeCompare(other.root))
}

/** The projects that the user has agreed to share, or null when they haven't. Without ids, the question is about all projects here. */
export async function askToAllowCode(
  projectIds: readonly string[] | null,
  signal: AbortSignal,
): Promise<Result<SharedProject[] | null>> {
  const candidates = await codeCandidates()
  // An empty list of ids isn't the same as null: it picks nothing and ends in `no_projects`. Ids
  // without a checkout here are dropped, so when p1 and p9 are asked for and only p1 is present,
  // the question is about p1.
  const projects = projectIds
    ? candidates.filter(({ projectId }) => projectIds.includes(projectId))
    : candidates
  if (!projects.length) return fail('no_projects', 'None of these projects has a checkout on this computer.')
  try {
    const answer = await shell().dialogs.warn({ ...questionOf(projects), signal }, await bringForward())
    // Only a click on “Allow” counts, and only while the request still stands: an answer that
    // comes after `signal` was aborted shares nothing.
    return ok(answer === ALLOW && !signal.aborted ? projects : null)
  } catch (error) {
    // A question that couldn't be asked counts as a no, not as a failure: the caller gets null, as
    // after “Cancel”.
    console.warn('[plovin] Remote support couldn’t ask for project files:', error)
    return ok(null)
  }
}

function questionOf(projects: readonly SharedProject[]) {
  const isSingle = projects.length === 1
  const folders = projects.map(({ name, root }) => `• ${oneLine(name)} — ${oneLine(root)}`)
  return {
    title: 'Plovin Arbenza',
    message: isSingle
      ? 'Let Plovin support read this project’s files?'
      : `Let Plovin support read the files of these ${projects.length} projects?`,
    detail: [
      isSingle ? 'Folder:' : 'Folders:',
      ...folders,
      '',
      ACCESS_TEXT,
      '',
      BLOCKED_TEXT,
      '',
      HIDDEN_TEXT,
      '',
      RECIPIENTS_TEXT,
    ].join('\n'),
    buttons: BUTTONS,
    cancel: CANCEL,
  }
}

/** A project's name with line breaks could look like a part of the question. */
const oneLine = (text: string) => text.replace(/\s+/g, ' ')
