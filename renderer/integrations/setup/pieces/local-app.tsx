/** Buttons that download and open the application that a tool needs, and that check the tool again. */
import { AppWindow, Download, RefreshCw } from 'lucide-react'
import type { ConnectorApp } from '../../../../common/connections'
import { Button, ButtonLink, type KitIcon } from '../../../ui/kit'
import type { McpToolController } from '../../controllers/mcp-tool'
import { Note } from './note'

/**
 * Nothing here keeps state: DownloadApp is a plain link with a note, while the other two draw
 * their buttons from the busy and checking values of the tool passed in. A click only calls the
 * tool's own function, and the button changes once the tool renders with new values.
 */
interface DownloadAppProps {
  app: Pick<ConnectorApp, 'name' | 'downloadUrl'>
}

export const DownloadApp = ({ app: { name, downloadUrl } }: DownloadAppProps) => (
  <>
    <ButtonLink variant="primary" icon={Download} href={downloadUrl}>
      Download {name}
    </ButtonLink>
    <Note>Install it, then come back and check again.</Note>
  </>
)

interface OpenAppProps {
  tool: Pick<McpToolController, 'busy' | 'openApp'>
  label: string
  /** What the button waits for once it was clicked, as "Docker". */
  awaited: string
  icon?: KitIcon
}

export function OpenApp({ tool: { busy, openApp }, label, awaited, icon = AppWindow }: OpenAppProps) {
  // The button's own operation shows as loading with the waiting text, and another one merely
  // disables it. With awaited "Docker", busy 'open' gives "Waiting for Docker…", while busy
  // 'configure' keeps the label but blocks the click.
  const isOpening = busy === 'open'
  return (
    <Button
      variant="primary"
      icon={icon}
      loading={isOpening}
      disabled={busy !== null && !isOpening}
      onClick={openApp}
    >
      {isOpening ? `Waiting for ${awaited}…` : label}
    </Button>
  )
}

interface CheckAgainProps {
  tool: { busy: string | null; checking: boolean; detect: () => void }
}

export const CheckAgain = ({ tool: { busy, checking, detect } }: CheckAgainProps) => (
  <Button icon={RefreshCw} loading={checking} disabled={busy !== null} onClick={detect}>
    Check again
  </Button>
)
