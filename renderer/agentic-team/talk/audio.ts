/** What is read aloud. One clip plays at a time in the whole window. */
import type { SpeechClip } from '../../../main/team/records'

let talkAudio: { player: HTMLAudioElement; address: string } | null = null
let speakSeq = 0

/** Each request for speech, and each stop, makes older requests void. */
export const nextSpeech = () => ++speakSeq
export const isLastSpeech = (number: number) => number === speakSeq

/** `onEnd` isn't called when another clip or a stop takes this one's place. */
export function playTalkAudio({ audio, mime }: Pick<SpeechClip, 'audio' | 'mime'>, onEnd: () => void): void {
  stopTalkAudio()
  const bytes = Uint8Array.from(atob(audio), character => character.charCodeAt(0))
  const address = URL.createObjectURL(new Blob([bytes], { type: mime || 'audio/mpeg' }))
  const player = new Audio(address)
  const clip = { player, address }
  talkAudio = clip
  const ended = () => {
    if (talkAudio !== clip) return
    stopTalkAudio()
    onEnd()
  }
  player.onended = ended
  player.onerror = ended
  player.play().catch(ended)
}

export function stopTalkAudio(): void {
  if (!talkAudio) return
  const { player, address } = talkAudio
  talkAudio = null
  player.pause()
  URL.revokeObjectURL(address)
}
