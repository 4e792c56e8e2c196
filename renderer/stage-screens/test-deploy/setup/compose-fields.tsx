/** The setup of a compose stack: its file, and the service that the test address leads to. */
import type { DeployFacts } from '../../../../main/stages/test-deploy/records'
import { Pill, RadioCard, TextEntry } from '../../../ui/kit'
import { FieldGroup } from '../../common/deploy/field-group'
import { Warning } from '../../common/deploy/fields'
import { composeFileOf, type DockerForm, pickService, servicesOf } from './docker-form'
import styles from './setup.module.css'

interface ComposeFieldsProps {
  form: DockerForm
  facts: DeployFacts
  onEdit: (change: Partial<DockerForm>) => void
}

/**
 * Keeps no state: each change goes to onEdit as a part of the form. Choosing a card goes through
 * pickService, which also sets the container port of the first row, while typing a service's name
 * changes just the name.
 */
export function ComposeFields({ form, facts, onEdit }: ComposeFieldsProps) {
  const { compose } = facts
  // Empty when no compose file was read, or when another file's name is typed. The radio cards
  // then give way to a text field for the service.
  const services = servicesOf(form, facts)
  // With web and db in the file and web chosen, this leaves "db" for the hint. A chosen name that
  // isn't in the file removes nothing.
  const otherNames = services.map(({ name }) => name).filter(name => name !== form.service)
  // A single service, or an unknown list, has no others to name, so the sentence begins with
  // general words.
  const others = services.length > 1 ? otherNames.join(', ') : 'The other services'
  const hint = `The test address routes to it. ${others} run next to it on the test host, on a private network where each answers by its name. Named volumes keep their data across deployments; only this service gets a port.`
  return (
    <>
      <TextEntry
        label="Compose file"
        placeholder={compose?.file ?? 'docker-compose.yml'}
        value={form.composeFile}
        onChange={composeFile => onEdit({ composeFile })}
        note={
          compose?.error && composeFileOf(form, facts) === compose.file && <Warning>{compose.error}</Warning>
        }
      />
      {services.length ? (
        <FieldGroup label="Public service" role="radiogroup" note={hint}>
          {services.map(({ name, image, build, ports }) => {
            // Can be null, as an image may be. The card's label is then the bare name.
            const origin = build ? 'built from the repository' : image
            // The ports 8080 and 9090 become ":8080, :9090". Without ports this is an empty
            // string, which the filter below drops together with its dot.
            const portList = ports.map(port => `:${port}`).join(', ')
            const isChosen = name === form.service
            return (
              <RadioCard
                key={name}
                name="public-service"
                marker="circle"
                // Shorter than the card's whole text, which would be its name otherwise.
                aria-labelledby={undefined}
                aria-label={origin ? `${name}, ${origin}` : name}
                checked={isChosen}
                onChange={() => onEdit(pickService(form, facts, name))}
                title={
                  <span className={styles.service}>
                    {name}
                    <span className={styles.image}>{[origin, portList].filter(Boolean).join(' · ')}</span>
                    {isChosen && <Pill tone="accent">routed</Pill>}
                  </span>
                }
              />
            )
          })}
        </FieldGroup>
      ) : (
        <TextEntry
          label="Public service"
          placeholder="web"
          value={form.service}
          onChange={service => onEdit({ service })}
          note={hint}
        />
      )}
    </>
  )
}
