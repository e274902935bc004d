import type { DetectedConnection } from '../../../shared/hostApi/models'

interface FoundConnectionsProps {
  /** Undefined while they are being looked for. */
  connections: DetectedConnection[] | undefined
  chosen: DetectedConnection | undefined
  onChoose: (connection: DetectedConnection) => void
}

export function FoundConnections({ connections, chosen, onChoose }: FoundConnectionsProps) {
  return (
    <section className="ai-found" aria-label="本机可用的模型服务">
      {!connections && <p>正在查找本机可用的模型服务…</p>}
      {connections?.length === 0 && <p>没有找到本机的模型服务，请在下面填写地址和密钥。</p>}
      {connections?.map((connection) => (
        <div key={connection.baseUrl}>
          <span>
            <strong>{connection.label}</strong>
            <small>{describe(connection)}</small>
          </span>
          <button type="button" aria-pressed={connection === chosen} onClick={() => onChoose(connection)}>
            {connection === chosen ? '✓ 已选用' : '使用'}
          </button>
        </div>
      ))}
    </section>
  )
}

function describe({ baseUrl, models }: DetectedConnection): string {
  const { host } = new URL(baseUrl)
  return models.length > 0 ? `${host} · ${models.length} 个模型` : host
}
