/** The models that agents run on: which provider OpenCode uses, and how both providers are set up. */
import { Plug, RefreshCw, Sparkles } from 'lucide-react'
import { useNavigate } from 'react-router'
import { integrationPath } from '../../integrations/catalog'
import { PlovinModelField } from '../../integrations/setup/mcp/plovin-models'
import { ProviderChoice } from '../../integrations/setup/mcp/provider-choice'
import { OS } from '../../ui/format'
import { Button, InlineAlert, keepInView, SettingsSection, SkeletonBar, SkeletonBlock } from '../../ui/kit'
import { SettingsActions, SettingsPage } from '../page'
import styles from './models.module.css'
import { OllamaPanel } from './ollama-panel'
import { opencodeSummary } from './opencode-summary'
import { ProviderHeader } from './provider-header'
import { SummaryBanner } from './summary-banner'
import { type ModelSettings, useModelSettings } from './use-model-settings'

/**
 * Calls the settings hook once and hands its result to the three sections, so the header buttons,
 * the banner and the cards work from the same state, and a change saved in one section shows in
 * the others. A section with its own call to the hook would have its own busy state and notices.
 */
export function ModelsSettingsScreen() {
  const navigate = useNavigate()
  const settings = useModelSettings()
  // `isChecking` is true while either provider is being read, which keeps the button disabled
  // until both are done. The banner waits for `platform.loading` alone: while Ollama's status is
  // still missing it gets null, which the summary takes as the Plovin Platform first, with no
  // fallback.
  const { platform, ollama, isChecking, checkAgain } = settings
  return (
    <SettingsPage
      title="AI models"
      subtitle={`The models agents run on from ${OS.thisDevice}. Stages use Claude Code while it’s connected in Integrations; OpenCode runs them otherwise, and LLM steps fall back to the Plovin Platform.`}
    >
      <SettingsActions>
        <Button icon={RefreshCw} disabled={isChecking} onClick={checkAgain}>
          Check again
        </Button>
        <Button icon={Plug} onClick={() => navigate(integrationPath())}>
          Integrations
        </Button>
      </SettingsActions>
      {platform.loading ? (
        <Placeholder label="Loading what OpenCode runs on" />
      ) : (
        <SummaryBanner
          summary={opencodeSummary(platform.data, ollama.status?.ollama ?? null, OS.thisDevice)}
        />
      )}
      <div>
        <ProviderSection settings={settings} />
        <PlatformSection settings={settings} />
        <OllamaSection settings={settings} />
      </div>
    </SettingsPage>
  )
}

/**
 * The sections take the hook's whole result and pick out what they need, so a new field in the
 * hook needs no change here.
 */
interface SectionProps {
  settings: ModelSettings
}

/**
 * The order of the providers is kept with Ollama's settings, so this section reads `ollama` even
 * for a choice that concerns both. Choosing Ollama sends `{ primary: 'ollama' }` through
 * `configure`, which then tests the connection if Ollama isn't disconnected. While an operation
 * runs, `busy` isn't null and the choice is disabled, so two saves don't overlap.
 */
function ProviderSection({ settings: { ollama } }: SectionProps) {
  // Undefined until Ollama's status has been read. The order can't be shown before that, because
  // it comes with the status.
  const access = ollama.status?.ollama
  return (
    <SettingsSection
      title="OpenCode provider"
      description="Which provider OpenCode runs on first, and whether the other one takes the turns the first can’t."
    >
      {access ? (
        <div className={styles.stack}>
          <ProviderChoice
            layout="row"
            access={access}
            disabled={ollama.busy !== null}
            onSave={ollama.configure}
          />
          {!access.saved && (
            <p className={styles.hint}>
              Set up Ollama below to run OpenCode on it, or to have it stand in for the Plovin Platform.
            </p>
          )}
        </div>
      ) : (
        <Placeholder label="Loading the providers" />
      )}
    </SettingsSection>
  )
}

/**
 * `onPlatformModelSaved` has to run after a saved model: it tests the connection if the platform
 * is connected, then reloads the lists, which brings the banner up to date.
 */
const PlatformSection = ({ settings: { platform, statusOf, onPlatformModelSaved } }: SectionProps) => (
  <SettingsSection
    title="Plovin Platform"
    description="Your Plovin account’s catalog, with your credits. LLM steps (images, speech, Claude Code without its own plan) always use it."
  >
    <div className={styles.card}>
      <ProviderHeader
        provider="plovin_platform"
        icon={Sparkles}
        status={statusOf('plovin_platform')}
        detail={platformDetail(platform)}
      />
      <PlovinModelField state={platform} onSaved={onPlatformModelSaved} />
    </div>
  </SettingsSection>
)

/**
 * Picks one line for the card, the most serious first: a refusal, then an error, then the word
 * that the gateway answers. With a refusal 'Your account has no credits.' and `effective` 'large',
 * the card shows the refusal.
 */
function platformDetail({ data }: ModelSettings['platform']) {
  // Without an answer there is nothing to say, and the header leaves the line out.
  if (!data) return null
  return data.refusal?.message ?? data.error ?? (data.effective && 'Gateway answering')
}

/**
 * The error and the notice stand outside `OllamaState`, so they show whichever state it is in.
 * That matters when the status can't be read: the panel is missing then, and the error here gives
 * the reason.
 */
const OllamaSection = ({ settings }: SectionProps) => (
  <SettingsSection
    title="Ollama"
    description={`Open models from ${OS.thisDevice}, or a server you choose — no Plovin credits. OpenCode needs a model that calls tools.`}
  >
    <div className={styles.stack}>
      <OllamaState settings={settings} />
      {settings.ollama.error && (
        <InlineAlert ref={keepInView} tone="danger">
          {settings.ollama.error}
        </InlineAlert>
      )}
      {settings.ollama.notice && (
        <InlineAlert tone={settings.ollama.notice.ok ? 'success' : 'warning'}>
          {settings.ollama.notice.text}
        </InlineAlert>
      )}
    </div>
  </SettingsSection>
)

/**
 * The order of the cases matters. A known status wins over `checking`, so checking again leaves
 * the panel mounted, and an address form that is open stays open.
 */
function OllamaState({ settings: { ollama, statusOf } }: SectionProps) {
  const { status, checking } = ollama
  if (status?.ollama) {
    return <OllamaPanel app={status.app} access={status.ollama} status={statusOf('ollama')} tool={ollama} />
  }
  // Reached only while there is no status to show, as on the first check.
  if (checking) return <Placeholder label="Checking Ollama" />
  // The check has ended without a status for Ollama.
  return <InlineAlert tone="warning">Couldn’t check Ollama on {OS.thisDevice}.</InlineAlert>
}

const Placeholder = ({ label }: { label: string }) => (
  <SkeletonBlock label={label} className={styles.placeholder}>
    <SkeletonBar onRaised className={styles.shortBar} />
    <SkeletonBar onRaised />
  </SkeletonBlock>
)
