/** New versions of the application: what the main process knows of them, and the words for the dialog about them. */
import type { UpdateError, UpdateSnapshot } from '../../../main/updates/records'
import { OS, updateSize } from '../format'
import { followMainProcess, sharedValue, useShared } from './shared-value'

const updates = sharedValue<UpdateSnapshot>(
  {
    enabled: false,
    disabledReason: null,
    canInstall: false,
    channel: 'primary',
    currentVersion: '',
    check: { status: 'idle', lastSuccessAt: null, lastAttemptAt: null, nextCheckAt: null, error: null },
    available: null,
    download: { status: 'idle' },
    apply: { status: 'idle' },
  },
  () => {
    const bridge = window.plovin?.updates
    if (bridge) followMainProcess(bridge.onChange, bridge.snapshot, updates.set).catch(() => {})
  },
)

export const useUpdates = () => useShared(updates)

export const updateAvailable = ({ enabled, available }: UpdateSnapshot) => enabled && available !== null

/** The one dialog about an update, which any screen may open. */
const dialogOpen = sharedValue(false)
const show = () => dialogOpen.set(true)
const hide = () => dialogOpen.set(false)
export const useUpdateDialog = () => ({ open: useShared(dialogOpen), show, hide })

interface UpdateCopy {
  title: string
  subtitle: string
  primary: string
  /** The label of the second button. Null: there is none. */
  later: string | null
  body: string
  /** Something has gone wrong with this version. */
  failed?: boolean
}

export function updateCopy(state: UpdateSnapshot): UpdateCopy {
  const { available, download, apply, canInstall } = state
  const version = available?.version ?? ''
  const current = available?.currentVersion ?? state.currentVersion
  const size = updateSize(available?.artifact.size)
  /** An update that everybody has to install can't be put off. */
  const unlessMandatory = (label: string) => (available?.mandatory ? null : label)

  if (apply.status === 'installing') {
    return {
      title: `Installing ${version}`,
      subtitle: `Plovin will restart on ${OS.thisDevice} to finish.`,
      primary: 'Restarting…',
      later: null,
      body: 'The new version replaces this one after the app closes.',
    }
  }
  if (download.status === 'verifying') {
    return {
      title: `Checking ${version}`,
      subtitle: 'Making sure the installer wasn’t changed.',
      primary: 'Checking…',
      later: unlessMandatory('Later'),
      body: 'This only takes a moment.',
    }
  }
  if (download.status === 'downloading') {
    const progress =
      download.percent == null ? size : [`${download.percent}%`, size].filter(Boolean).join(' of ')
    return {
      title: `Downloading ${version}`,
      subtitle: progress ?? 'Download in progress.',
      primary: 'Downloading…',
      later: unlessMandatory('Cancel'),
      body: `The installer is saved on ${OS.thisDevice} and checked before it runs.`,
    }
  }

  const failure = failureOf(state)
  if (failure && available) {
    // The installer may be here already, and an error such as a folder that can't be written to says nothing against it.
    const mayGoOn = failure.retryable || failure.code === 'unavailable' || download.status === 'ready'
    return {
      failed: true,
      title: `Couldn’t install ${version}`,
      subtitle: failure.message,
      primary: mayGoOn ? 'Try again' : 'Download again',
      later: unlessMandatory('Later'),
      body: mayGoOn
        ? 'The installer wasn’t applied. You can try again.'
        : 'Download a fresh copy of the installer and try again.',
    }
  }

  if (download.status === 'ready') {
    return canInstall
      ? {
          title: `${version} is ready to install`,
          subtitle: `Restart to replace ${current} on ${OS.thisDevice}.`,
          primary: 'Install and restart',
          later: unlessMandatory('Later'),
          body: 'Plovin closes, installs the new version, and opens again.',
        }
      : {
          title: `${version} is downloaded`,
          subtitle: `A development build can’t be replaced on ${OS.thisDevice}.`,
          primary: 'Close',
          later: null,
          body: 'Install the packaged app to update in place. The installer is already on disk.',
        }
  }
  const earlierProblem = apply.status === 'failed' ? `${apply.error.message} ` : ''
  const facts = [`You have ${current}`, size].filter(Boolean).join(' · ')
  return {
    title: `${version} is available`,
    subtitle: `${facts}.`,
    primary: canInstall ? 'Install and restart' : 'Download',
    later: unlessMandatory('Later'),
    body: canInstall
      ? `${earlierProblem}Download the installer for ${OS.name}, replace this app on ${OS.thisDevice}, and restart.`
      : 'A development build can’t be replaced. The installer still downloads so you can inspect it.',
  }
}

/** Why the available version couldn't be downloaded or installed. Failures of another version don't count. */
function failureOf({ available, apply, download }: UpdateSnapshot): UpdateError | null {
  const failed = [apply, download].find(
    step => step.status === 'failed' && step.version === available?.version,
  )
  return failed?.status === 'failed' ? failed.error : null
}
