/** Lets the user choose how to install a program. The recommended way is chosen at first, if it works here. */
import { Download, X } from 'lucide-react'
import { useState } from 'react'
import type { InstallerOffer, InstallMethod, ToolStatus } from '../../../../main/integrations/tool-adapter'
import { Button, Pill, RadioCard } from '../../../ui/kit'
import type { LocalToolController } from '../../controllers/local-tool'
import { BreakableText, CheckAgain, ExternalLink } from '../pieces'
import styles from './cli.module.css'

/** What each way to install needs itself, and where people get that. */
const INSTALLER_PROGRAMS: Record<InstallMethod, { name: string; page: string }> = {
  script: { name: 'curl', page: 'https://curl.se/download.html' },
  uv: { name: 'uv', page: 'https://docs.astral.sh/uv/getting-started/installation/' },
  pipx: { name: 'pipx', page: 'https://pipx.pypa.io/stable/installation/' },
  npm: { name: 'Node.js', page: 'https://nodejs.org/' },
  brew: { name: 'Homebrew', page: 'https://brew.sh/' },
}

interface InstallChooserProps {
  product: string
  status: ToolStatus
  tool: LocalToolController
}

/**
 * Offers each installer as a radio card, with one button for the chosen one. If none can be used,
 * the button gives way to a link to what has to be installed first, and to a new check. While an
 * installation runs, only canceling is offered.
 */
export function InstallChooser({ product, status: { state, installers }, tool }: InstallChooserProps) {
  // Null until the user picks something. Until then the choice is worked out anew at each render,
  // so it follows the installers when a new check finds others available.
  const [chosen, setChosen] = useState<InstallMethod | null>(null)
  const available = installers.filter(offer => offer.available)
  // The user's pick comes first, then the recommended offer if it is available, then the first
  // available one. If brew is recommended but unavailable and npm is available, npm is selected.
  // With nothing available and nothing picked, this is undefined.
  const method = chosen ?? (available.find(offer => offer.recommended) ?? available[0])?.method
  // Other work, such as a sign-in, only disables the install button. The cancel button is for an
  // installation alone.
  const isInstalling = tool.busy === 'install'
  // Names a single program to get, though the text says that one of several will do: that of the
  // first offer, or Node.js if there are no offers. With uv and pipx listed and neither available,
  // the link leads to uv.
  const needed = method ? null : INSTALLER_PROGRAMS[installers[0]?.method ?? 'npm']
  return (
    <>
      <div role="radiogroup" aria-label="Install method" className={styles.stack}>
        {installers.map(installer => (
          <InstallerOption
            key={installer.method}
            installer={installer}
            selected={installer.method === method}
            disabled={!installer.available || isInstalling}
            onSelect={() => setChosen(installer.method)}
          />
        ))}
      </div>
      {needed && (
        <>
          <p className={styles.caption}>
            {product} needs one of these.{' '}
            <ExternalLink href={needed.page}>Install {needed.name}</ExternalLink> and check again.
          </p>
          <CheckAgain tool={tool} />
        </>
      )}
      {isInstalling && (
        <Button icon={X} onClick={tool.cancel}>
          Cancel install
        </Button>
      )}
      {method && !isInstalling && (
        <Button
          variant="primary"
          icon={Download}
          disabled={tool.busy !== null}
          onClick={() => tool.install(method)}
        >
          {state === 'broken' ? 'Reinstall' : 'Install'} {product}
        </Button>
      )}
    </>
  )
}

/**
 * The parent decides on selection and disabling, so that one method is selected across all the
 * cards.
 */
interface InstallerOptionProps {
  installer: InstallerOffer
  selected: boolean
  disabled: boolean
  onSelect: () => void
}

/**
 * Shows the command that an installer runs, so the user sees it before choosing. An unavailable
 * installer shows its note in that place.
 */
function InstallerOption({ installer, selected, disabled, onSelect }: InstallerOptionProps) {
  const { method, label, command, available, recommended, note } = installer
  return (
    <RadioCard
      name="install-method"
      value={method}
      checked={selected}
      disabled={disabled}
      onChange={onSelect}
      title={
        <span className={styles.method}>
          {label}
          {recommended && (
            <Pill tone="success" size="sm">
              Recommended
            </Pill>
          )}
        </span>
      }
      description={available ? <BreakableText text={command} /> : note}
    />
  )
}
