/*
 * Shows a heading that joins a phrase for the hour with the user's nickname.
 */
import { useState } from 'react'
import { useCurrentUser } from '../../services/session/useCurrentUser'

export function Greeting() {
  const user = useCurrentUser()
  // The initializer runs once per mount, so later renders keep the phrase.
  const [words] = useState(() => greetingAt(new Date().getHours()))
  return <h2 className="chat-greeting">{`${words}，${user?.nickname}`}</h2>
}

function greetingAt(hour: number): string {
  if (hour < 6) return '夜深了'
  if (hour < 11) return '早上好'
  if (hour < 13) return '中午好'
  return hour < 18 ? '下午好' : '晚上好'
}
