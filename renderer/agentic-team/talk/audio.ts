/** Plays texts that are read aloud. In the whole window, one clip plays at a time. */
import type { SpeechClip } from '../../../main/team/records'

/** The clip that is playing. */
let talkAudio: { player: HTMLAudioElement; address: string } | null = null
/** The number of the latest request to read something aloud. An answer to an earlier one is dropped. */
let speakSeq = 0

/** Numbers each request for speech. A newer request, or a stop, makes the older ones void: their clips aren't played. */
export function nextSpeech(): number {
  speakSeq += 1
  return speakSeq
}
export const isLastSpeech = (request: number) => request === speakSeq

/** `onEnd` is called when the clip has ended by itself, not when another one or a stop has interrupted it. */
export function playTalkAudio({ audio, mime }: Pick<SpeechClip, 'audio' | 'mime'>, onEnd: () => void): void {
  stopTalkAudio()
  const bytes = Uint8Array.from(atob(audio), character => character.charCodeAt(0))
  const address = URL.createObjectURL(new Blob([bytes], { type: mime || 'audio/mpeg' }))
  const player = new Audio(address)
  const clip = { player, address }
  talkAudio = clip

  const finish = () => {
    if (talkAudio !== clip) return
    stopTalkAudio()
    onEnd()
  }
  player.onended = finish
  player.onerror = finish
  player.play().catch(finish)
}

export function stopTalkAudio(): void {
  if (!talkAudio) return
  const { player, address } = talkAudio
  talkAudio = null
  player.pause()
  URL.revokeObjectURL(address)
}
