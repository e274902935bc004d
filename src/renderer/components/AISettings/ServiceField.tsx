import { useEffect, useRef } from 'react'
import type { DetectedConnection } from '../../../shared/hostApi/models'
import { sameOrigin } from '../../../shared/addresses'
import { modelServices, serviceAt } from '../../../shared/models/services'
import { hasHostedModel, hostedModel } from '../../services/models/aiConfig'
import { SERVER_URL } from '../../services/serverApi'
import { TextField } from '../controls/Fields'
import { Entry, focusEntry } from './Entry'
import type { Connection } from './useConnection'

/** Buttons for the known and detected services, and a text field for any other address. */
export function ServiceField({
  connection,
  problem,
}: {
  connection: Connection
  problem: string | undefined
}) {
  const { address, config, detected } = connection
  const services = useRef<HTMLDivElement>(null)
  // Focus the detected service, so that pressing Enter again selects it.
  useEffect(() => {
    const { current: list } = services
    if (detected.length > 0 && list?.contains(document.activeElement))
      list.querySelector<HTMLElement>('[aria-pressed="true"]')?.focus()
  }, [detected])
  const choose = (baseUrl: string) => {
    connection.chooseAddress(baseUrl)
    if (serviceAt(baseUrl)?.needsKey) focusEntry('key') // the user has to enter the key next
  }
  return (
    <Entry field="address" label="API 地址" problem={problem}>
      <div className="ai-services" ref={services}>
        {servicesWith(detected).map(({ name, baseUrl }) => (
          <button
            key={baseUrl}
            type="button"
            aria-pressed={sameOrigin(baseUrl, config.endpoint)}
            data-found={detected.some((found) => sameOrigin(found.baseUrl, baseUrl)) || undefined}
            onClick={() => choose(baseUrl)}
          >
            {name}
          </button>
        ))}
      </div>
      <TextField
        placeholder="选择上面的服务，或填写别的地址"
        aria-invalid={Boolean(problem)}
        spellCheck={false}
        value={address}
        onChange={connection.typeAddress}
        onBlur={connection.leaveAddress}
      />
    </Entry>
  )
}

/** Returns the services to offer. The cloud service is included only if it has a model of its own. */
function servicesWith(detected: DetectedConnection[]): { name: string; baseUrl: string }[] {
  return [
    ...modelServices.filter(({ baseUrl }) => baseUrl),
    ...detected
      .filter(({ baseUrl }) => !serviceAt(baseUrl))
      .map(({ label, baseUrl }) => ({ name: label, baseUrl })),
    ...(hasHostedModel() && !hostedModel() ? [{ name: '云服务', baseUrl: SERVER_URL }] : []),
  ]
}
