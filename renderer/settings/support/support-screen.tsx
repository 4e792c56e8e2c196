/** Help from Plovin support: somebody looks at this application for a while, or the user sends its logs as a file. */
import { Download } from 'lucide-react'
import { isSessionLive, useRemoteSupport, useSaving } from '../../ui/data'
import { Button, SettingsSection, Toast } from '../../ui/kit'
import { SettingsActions, SettingsPage } from '../page'
import { ActivityList } from './activity-list'
import { ProjectFilesPanel } from './project-files'
import { RemoteSupportPanel } from './remote-support-panel'
import styles from './support.module.css'

/**
 * Holds the one place for notices on this screen. The panels report their failures up here, and
 * the log export uses the same toast.
 */
export function SupportScreen() {
  // The switch panel reads the same status for itself and draws its own skeleton, so it is
  // rendered at once. The project files and the activity wait for loaded, as they would otherwise
  // show a status that isn't known yet.
  const { loaded, status } = useRemoteSupport()
  // Here busy stands for the log export alone. The requests of the panels keep their own state, so
  // an export doesn't block them.
  const { busy, notice, setNotice, save } = useSaving<'logs'>(null)
  // There is a single notice, so a new failure takes the place of whatever the toast was showing.
  const showFailure = (text: string) => setNotice({ tone: 'danger', text })

  // The bridge is reached only when the button is clicked, not while rendering.
  const exportLogs = () =>
    save('logs', () => window.plovin!.diagnostics.exportLogs(), {
      // Gets the path that the export answered with, as in "Saved logs to
      // ~/Downloads/plovin-logs.jsonl".
      saved: path => `Saved logs to ${path}`,
      failed: 'Couldn’t export the logs.',
    })

  // The activity shows during a live session even when it is empty, and after the end for as long
  // as the status still holds entries.
  return (
    <SettingsPage
      title="Support"
      subtitle="Let Plovin support look at this app, or export recent client logs to send by hand."
    >
      <SettingsActions>
        <Button variant="primary" icon={Download} loading={busy !== null} onClick={exportLogs}>
          Export logs
        </Button>
      </SettingsActions>
      <div>
        <SettingsSection
          title="Remote support"
          description="Plovin support can look at this app (logs, errors, stage state, pipeline data, a picture of this window) to investigate a problem. Read-only. Nothing is shared until you turn it on; it ends by itself after 60 minutes."
        >
          <RemoteSupportPanel onFailure={showFailure} />
        </SettingsSection>
        {loaded && (
          <SettingsSection
            title="Project files"
            description="Off by default. Lets support read the code of the projects you pick."
          >
            <ProjectFilesPanel status={status} onFailure={showFailure} />
          </SettingsSection>
        )}
        {loaded && (isSessionLive(status.phase) || status.activity.length > 0) && (
          <SettingsSection
            title="Activity"
            description="What Plovin support looked at in this session, newest first: the tool, the outcome and, for project files, the path read. Never what came back."
          >
            <ActivityList activity={status.activity} />
          </SettingsSection>
        )}
        <SettingsSection
          title="Client logs"
          description="The last five minutes of HTTP calls, CLI output, console messages and crashes. Tokens and vault secrets are stripped."
        >
          <p className={styles.text}>
            Save the file and attach it to a support request. The folder opens after it is written.
          </p>
        </SettingsSection>
      </div>
      {notice && (
        <Toast tone={notice.tone} onClose={() => setNotice(null)}>
          {notice.text}
        </Toast>
      )}
    </SettingsPage>
  )
}
