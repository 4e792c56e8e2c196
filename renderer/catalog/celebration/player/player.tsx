/**
 * Plays a composition once, by the clock: a busy window leaves frames out, and a hidden one, which draws none, comes to
 * the end all the same.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { StageProvider } from './stage'

/** How long the first frame waits for fonts, pictures and the song. */
const PATIENCE_MS = 1000
/** The song can't be wound to a place, so it starts with the first frame or not at all. */
const SONG_START_MS = 250

interface Song {
  src: string
  volumeAt: (frame: number) => number
}

interface PlayerProps {
  fps: number
  duration: number
  width: number
  height: number
  song: Song
  /** Loads what the pictures need. */
  prepare: () => Promise<unknown>
  onEnd: () => void
  children: ReactNode
}

/** What the work gives; null when it takes longer, and when it fails. */
const within = <T,>(ms: number, work: Promise<T>) =>
  Promise.race([work.catch(() => null), new Promise<null>(resolve => setTimeout(resolve, ms, null))])

export function Player({ fps, duration, width, height, song, prepare, onEnd, children }: PlayerProps) {
  const [frame, setFrame] = useState(0)
  // Another `onEnd` must not begin the cartoon anew.
  const latestOnEnd = useRef(onEnd)
  useEffect(() => {
    latestOnEnd.current = onEnd
  })

  useEffect(() => {
    const audio = new Audio()
    let isStopped = false
    let endTimer: ReturnType<typeof setTimeout> | undefined
    let nextFrame = 0

    const begin = async () => {
      const loaded = new Promise(resolve => audio.addEventListener('canplaythrough', resolve, { once: true }))
      audio.preload = 'auto'
      audio.src = song.src
      audio.volume = song.volumeAt(0)
      await within(PATIENCE_MS, Promise.all([prepare(), loaded]))
      if (isStopped) return

      const hasSound = await within(
        SONG_START_MS,
        audio.play().then(() => true),
      )
      if (!hasSound) audio.pause()
      if (isStopped) return

      const startedAt = performance.now()
      endTimer = setTimeout(() => latestOnEnd.current(), (duration / fps) * 1000)
      const draw = () => {
        const now = Math.min(duration - 1, Math.floor(((performance.now() - startedAt) / 1000) * fps))
        audio.volume = song.volumeAt(now)
        setFrame(now)
        nextFrame = requestAnimationFrame(draw)
      }
      draw()
    }
    void begin()

    return () => {
      isStopped = true
      clearTimeout(endTimer)
      cancelAnimationFrame(nextFrame)
      audio.pause()
      audio.removeAttribute('src')
    }
  }, [fps, duration, song, prepare])

  return (
    <StageProvider frame={frame} fps={fps} width={width} height={height} duration={duration}>
      {children}
    </StageProvider>
  )
}
