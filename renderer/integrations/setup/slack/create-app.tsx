/** How to create a Slack app for the bot. Each workspace has its own, made from the manifest that is given here. */
import { Copy, ExternalLink } from 'lucide-react'
import type { SlackFacts } from '../../../../common/connections'
import { useCopied } from '../../../ui/data'
import { Button, ButtonLink } from '../../../ui/kit'
import { Note } from '../pieces'
import styles from './slack.module.css'

/**
 * Gives two ways to the same app: the link opens the creation page, and the button copies the
 * manifest for when that page comes up empty. The token is not handled here, as the panel shows
 * its form right below. The scopes named in the note matter elsewhere: without chat:write.public,
 * the channel picker asks for an invitation to public channels too.
 */
export function CreateApp({ manifest, createAppUrl }: Pick<SlackFacts, 'manifest' | 'createAppUrl'>) {
  // The copied flag only changes the label, so the manifest can be copied again at once.
  const { copied, copy } = useCopied()
  return (
    <div className={styles.create}>
      <ol>
        <li>
          Create the app from Plovin’s manifest (it opens in your browser, with the manifest filled in) and
          pick your workspace.
        </li>
        <li>Click Install to Workspace and allow it.</li>
        <li>Copy the Bot User OAuth Token from OAuth & Permissions and paste it below.</li>
      </ol>
      <div className={styles.row}>
        <ButtonLink icon={ExternalLink} href={createAppUrl} target="_blank">
          Create the app in Slack
        </ButtonLink>
        <Button variant="ghost" icon={Copy} onClick={() => copy(manifest)}>
          {copied ? 'Copied' : 'Copy manifest'}
        </Button>
      </div>
      <Note>
        The app only posts messages: chat:write and chat:write.public to post, channels:read and groups:read
        to list the channels. If the link opens an empty form, choose From a manifest and paste the copied
        one.
      </Note>
    </div>
  )
}
