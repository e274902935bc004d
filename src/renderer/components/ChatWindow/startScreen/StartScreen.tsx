import { ScenePicker } from './ScenePicker'

/** Shown in an empty conversation in place of the messages. */
export const StartScreen = ({ hidesScenes }: { hidesScenes?: boolean }) => (
  <div className="chat-start">
    <h2>有什么我可以帮你的？</h2>
    <p>我是你的 AI 助手，可以帮助你编写代码、分析数据、调试问题等。</p>
    {!hidesScenes && <ScenePicker />}
  </div>
)
