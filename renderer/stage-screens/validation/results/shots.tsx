/** What the browser saw at the end of each scenario. The pictures lie on this computer, and are read one by one. */
import { ImageOff } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useApi } from '../../../ui/data'
import { OS } from '../../../ui/format'
import { Dialog, Icon, Loading, PictureCard } from '../../../ui/kit'
import type { LoadedStage09 } from '../use-stage09'
import type { ScenarioView } from '../words'
import styles from './results.module.css'

/** The picture’s address; null: it isn’t here; undefined: nobody knows yet. The last one stays until the next has come. */
function useShot(handle: LoadedStage09, scenario: string, wanted = true) {
  const { data, loading } = useApi(
    'stage09.screenshot',
    wanted && (() => handle.screenshot(scenario)),
    [scenario],
    {
      asOf: handle.state.run?.id,
      keep: false,
    },
  )
  return wanted && !loading ? data : undefined
}

const GONE = `The screenshot isn’t on ${OS.thisDevice}.`

export function Shot({
  handle,
  scenario,
  alt = '',
}: {
  handle: LoadedStage09
  scenario: string
  alt?: string
}) {
  const shot = useShot(handle, scenario)
  if (shot) return <img src={shot} alt={alt} className={styles.shot} />
  return <span className={styles.noShot}>{shot === null ? GONE : <Loading>Loading…</Loading>}</span>
}

interface ShotGridProps {
  handle: LoadedStage09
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

function ShotTile({ handle, scenario: { key, name }, onOpen }: ShotTileProps) {
  const [tile, seen] = useIsNearView()
  const shot = useShot(handle, key, seen)
  return (
    <PictureCard
      ref={tile}
      src={shot ?? null}
      missing={shot === null ? <Icon icon={ImageOff} size={20} /> : <Loading />}
      shape="16 / 9"
      title={name}
      note={<code>{key}</code>}
      openLabel={`Open the screenshot of ${key}`}
      onOpen={onOpen}
    />
  )
}

/** Whether it has come near the part of the page that is looked at. */
function useIsNearView() {
  const element = useRef<HTMLElement>(null)
  const [seen, setSeen] = useState(false)
  useEffect(() => {
    if (seen) return
    const observer = new IntersectionObserver(
      entries => setSeen(entries.some(({ isIntersecting }) => isIntersecting)),
      { rootMargin: '200px' },
    )
    observer.observe(element.current!)
    return () => observer.disconnect()
  }, [seen])
  return [element, seen] as const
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
