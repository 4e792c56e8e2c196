/** Samples of pictures with their lines: screens that cover features, and marks to choose from. */
import { Check, TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import { Button, Checkbox, Icon, PictureCard, Pill, Plate } from '../../ui/kit'
import { Spec } from '../layout'
import styles from './work.module.css'

/** A picture's address that holds the picture itself. */
const pictureOf = (width: number, height: number, inside: string) =>
  `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${inside}</svg>`,
  )}`

/**
 * The colours are why `pictureOf` encodes its text: a bare `#` in a data address starts the
 * fragment, and the picture would end at the first `fill`. The shapes are in the picture's own
 * units: the right panel starts at 660 and is 240 wide, so it ends at 900 and leaves a margin of
 * 60 in the 960.
 */
const WIDE = pictureOf(
  960,
  720,
  '<path fill="#f1f5f4" d="M0 0h960v720H0z"/><path fill="#0f7287" d="M60 60h300v40H60z"/><path fill="#fff" d="M60 140h560v460H60zM660 140h240v460H660z"/>',
)
/**
 * An upright picture beside the wide one, so the cards are seen with both shapes. There is no
 * `viewBox`, so a new width or height would crop the drawing or leave space, not scale it.
 */
const TALL = pictureOf(
  390,
  844,
  '<rect width="390" height="844" rx="24" fill="#0b2b3c"/><circle cx="195" cy="300" r="110" fill="#0f7287"/><rect x="40" y="620" width="310" height="70" rx="10" fill="#f2612e"/>',
)
/**
 * Has no background of its own, unlike `WIDE`, so what lies behind it shows through. The cards
 * that use it pass a `ground` colour.
 */
const MARK = pictureOf(
  200,
  200,
  '<path fill="#0b2b3c" d="M10 100a90 90 0 0 1 180 0Q100 10 10 100"/><path fill="#0f7287" d="M10 108a90 90 0 0 0 180 0Q100 190 10 108"/><circle cx="100" cy="102" r="30" fill="#f2612e"/>',
)

/**
 * The first three cards are fixed, and each fills other optional props: a plate and `onOpen`, a
 * warning tone, a `busy` text. The three marks below share one picture and differ by name.
 */
export function Pictures() {
  // Holds the name of the one picked mark. The name is also the card's key, so names must differ.
  // With 'Night watch' held, that card shows the "Selected" pill, and the other two show a
  // "Select" button that puts their own name here.
  const [mark, setMark] = useState('Night watch')
  return (
    <>
      <Spec id="picture-cards" stretch className={styles.pictures}>
        <PictureCard
          src={WIDE}
          title="Gate decision"
          sign={<Icon icon={Check} className={styles.covered} />}
          note="Close or keep open, with the reasons"
          detail="Covers: Gate decision · Handing on"
          plate={
            <Plate>
              <Checkbox aria-label="Select Gate decision" />
            </Plate>
          }
          onOpen={() => {}}
        />
        <PictureCard
          src={TALL}
          tone="warning"
          title="Wake-up call"
          sign={<Icon icon={TriangleAlert} className={styles.missing} />}
          note="Wakes whoever is on duty, and the deputy after ten minutes without an answer"
          detail="Missing flow: Text message fallback"
        />
        <PictureCard src={WIDE} title="Duty rota" note="Who is called first, and who next" busy="Drawing…" />
      </Spec>
      <Spec id="picture-cards-marks" stretch className={styles.pictures}>
        {['Tide staff', 'Night watch', 'Storm cone'].map(name => (
          <PictureCard
            key={name}
            src={MARK}
            ground="#f1f5f4"
            title={name}
            note="An eye on sky and sea"
            picked={name === mark}
            action={
              name === mark ? (
                <Pill size="sm" tone="accent" icon={Check}>
                  Selected
                </Pill>
              ) : (
                <Button variant="link" aria-label={`Select ${name}`} onClick={() => setMark(name)}>
                  Select
                </Button>
              )
            }
          />
        ))}
      </Spec>
    </>
  )
}
