/** The screenshots of what the browser saw at the end of each scenario. They are files on this computer, and loaded one by one. */
import { ImageOff } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useApi } from '../../../ui/data'
import { OS } from '../../../ui/format'
import { Dialog, Icon, Loading, PictureCard } from '../../../ui/kit'
import type { LoadedStage09 } from '../use-stage09'
import type { ScenarioView } from '../words'
import styles from './results.module.css'

interface UseShotOptions {
  /** False: the screenshot isn't loaded yet. */
  isWanted?: boolean
}

/**
 * The address of the scenario's screenshot. Null: this computer doesn't have it. Undefined: it is still being loaded. After another run,
 * the earlier screenshot stays until the new one is there.
 */
function useShot(handle: LoadedStage09, scenarioKey: string, { isWanted = true }: UseShotOptions = {}) {
  const { data, loading } = useApi(
    'stage09.screenshot',
    isWanted && (() => handle.screenshot(scenarioKey)),
    [scenarioKey],
    {
      asOf: handle.state.run?.id,
      keep: false,
    },
  )
  return isWanted && !loading ? data : undefined
}

const MISSING = `The screenshot isn’t on ${OS.thisDevice}.`

interface ShotProps {
  handle: LoadedStage09
  /** The scenario's key, as “S-04”. */
  scenario: string
  alt?: string
}

export function Shot({ handle, scenario, alt = '' }: ShotProps) {
  const address = useShot(handle, scenario)
  if (address) return <img src={address} alt={alt} className={styles.shot} />
  return <span className={styles.noShot}>{address === null ? MISSING : <Loading>Loading…</Loading>}</span>
}

interface ShotGridProps {
  handle: LoadedStage09
  /** Those that have a screenshot. */
  shots: readonly ScenarioView[]
  onView: (scenario: ScenarioView) => void
}

export const ShotGrid = ({ handle, shots, onView }: ShotGridProps) =>
  shots.length ? (
    <div className={styles.shots}>
      {shots.map(scenario => (
        <ShotTile key={scenario.key} handle={handle} scenario={scenario} onOpen={() => onView(scenario)} />
      ))}
    </div>
  ) : (
    <p className={styles.nothing}>No screenshots yet.</p>
  )

interface ShotTileProps {
  handle: LoadedStage09
  scenario: ScenarioView
  onOpen: () => void
}

/** A screenshot in the grid. It is loaded once it comes near the visible part of the page. */
function ShotTile({ handle, scenario: { key, name }, onOpen }: ShotTileProps) {
  const [tile, isNearView] = useIsNearView()
  const address = useShot(handle, key, { isWanted: isNearView })
  return (
    <PictureCard
      ref={tile}
      src={address ?? null}
      missing={address === null ? <Icon icon={ImageOff} size={20} /> : <Loading />}
      shape="16 / 9"
      title={name}
      note={<code>{key}</code>}
      openLabel={`Open the screenshot of ${key}`}
      onOpen={onOpen}
    />
  )
}

/** Answers a ref for an element, and whether that has ever come near the visible part of the page. */
function useIsNearView() {
  const element = useRef<HTMLElement>(null)
  const [wasNearView, setWasNearView] = useState(false)
  useEffect(() => {
    if (wasNearView) return
    const observer = new IntersectionObserver(
      entries => setWasNearView(entries.some(({ isIntersecting }) => isIntersecting)),
      { rootMargin: '200px' },
    )
    observer.observe(element.current!)
    return () => observer.disconnect()
  }, [wasNearView])
  return [element, wasNearView] as const
}

interface ShotDialogProps {
  handle: LoadedStage09
  scenario: ScenarioView
  onClose: () => void
}

export const ShotDialog = ({ handle, scenario, onClose }: ShotDialogProps) => {
  const { key, name, feature, screenshot, error } = scenario
  return (
    <Dialog
      title={`${key} · ${name}`}
      subtitle={`${feature} · ${screenshot ?? ''}`}
      width={1080}
      onClose={onClose}
    >
      <div className={styles.whole}>
        <Shot handle={handle} scenario={key} alt={`Screenshot of ${key}`} />
      </div>
      {error && <p className={styles.error}>{error}</p>}
    </Dialog>
  )
}
