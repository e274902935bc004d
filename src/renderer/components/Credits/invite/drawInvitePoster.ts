/*
 * Paints an invitation on an off-screen canvas of fixed size and exports it as a PNG data URL.
 * Later shapes cover earlier ones, so the background comes first, then the logo box, the headings,
 * two reward boxes and the QR card. The helpers share one context: text alignment is set once at
 * the start, while colours and fonts are set again before they are used. Only the QR card is
 * asynchronous, because its picture has to be decoded before it can be drawn.
 */
import { qrCode } from './qrCode'

const WIDTH = 750
const HEIGHT = 1180
const MIDDLE = WIDTH / 2
const FONTS = '"PingFang SC", "Microsoft YaHei", "Noto Sans SC", "Source Han Sans SC", sans-serif'

type Context = CanvasRenderingContext2D
type Box = [x: number, y: number, width: number, height: number, radius: number]
type Fill = string | CanvasGradient
/** The centre of a text. */
type Place = [x: number, y: number]

export interface Invitation {
  code: string
  link: string
  /** The credits for the user, and for the friend as `bonus`. */
  reward: number
  bonus: number
}

/** Draws a poster with the invitation. Returns it as a PNG data URL. */
export async function drawInvitePoster({ code, link, reward, bonus }: Invitation): Promise<string> {
  const canvas = Object.assign(document.createElement('canvas'), { width: WIDTH, height: HEIGHT })
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Canvas 不可用')
  // All texts are placed by their centre, so every call of `write` depends on these two settings
  // staying as they are.
  context.textAlign = 'center'
  context.textBaseline = 'middle'

  drawGround(context)
  // The box spans 341 to 409, so its centre is 375, the middle of the poster. The gradient runs
  // from its top edge at 84 to its bottom edge at 84 + 68 = 152.
  fillBox(context, [341, 84, 68, 68, 18], gradient(context, 84, 152, ['#818cf8', '#4f46e5']))
  write(context, 'Q', [MIDDLE, 121], '800 40px', '#fff')
  write(context, 'Quorvel · AI 智能体工作台', [MIDDLE, 202], '600 24px', '#c7d2fe')
  write(context, '邀请好友，一起用 AI 提效', [MIDDLE, 300], '800 52px', '#fff')
  write(context, '好友注册成功，双方都能获得积分奖励', [MIDDLE, 356], '400 22px', '#c7d2fe')
  drawReward(context, 72, reward, '你的邀请奖励', ['rgb(99 102 241 / 0.28)', '#a5b4fc'])
  drawReward(context, 388, bonus, '好友新人礼', ['rgb(34 197 94 / 0.2)', '#86efac'])
  // Must be awaited before the export, or the QR code would be missing from the PNG. If the
  // picture can't be loaded, the whole poster is rejected.
  await drawQrCard(context, link)
  write(context, `邀请码  ${code}`, [MIDDLE, 1000], '700 34px', '#fff')
  write(context, '让 AI 帮你写代码、做文档、跑自动化', [MIDDLE, 1100], '400 19px', 'rgb(255 255 255 / 0.5)')
  return canvas.toDataURL('image/png')
}

function drawGround(context: Context): void {
  context.fillStyle = gradient(context, 0, HEIGHT, ['#1e1b4b', '#312e81', '#14122f'])
  context.fillRect(0, 0, WIDTH, HEIGHT)
  // The glow fades to nothing at a radius of 420, which is y = 260 + 420 = 680. The rectangle
  // below ends at 700, so no hard edge shows.
  const glow = context.createRadialGradient(MIDDLE, 260, 20, MIDDLE, 260, 420)
  glow.addColorStop(0, 'rgb(129 140 248 / 0.35)')
  glow.addColorStop(1, 'rgb(129 140 248 / 0)')
  context.fillStyle = glow
  context.fillRect(0, 0, WIDTH, 700)
  // Only sets the path; the caller strokes or fills it. Without `beginPath`, each call would paint
  // the earlier circles again.
  const circle = (x: number, y: number, radius: number) => {
    context.beginPath()
    context.arc(x, y, radius, 0, 2 * Math.PI)
  }
  context.strokeStyle = 'rgb(255 255 255 / 0.07)'
  context.lineWidth = 2
  for (const [x, y, radius] of [
    [40, 120, 90],
    [720, 380, 120],
    [60, 1090, 130],
  ] as const) {
    circle(x, y, radius)
    context.stroke()
  }
  context.fillStyle = 'rgb(255 255 255 / 0.18)'
  for (const [x, y] of [
    [120, 260],
    [640, 150],
    [690, 640],
    [90, 760],
    [650, 1040],
  ] as const) {
    circle(x, y, 4)
    context.fill()
  }
}

function drawReward(
  context: Context,
  x: number,
  credits: number,
  label: string,
  [tint, colour]: [string, string],
): void {
  // Half of the box's width of 290. With boxes at 72 and 388, the second ends at 678, which leaves
  // the same margin of 72 on the right.
  const middle = x + 145
  fillBox(context, [x, 412, 290, 118, 18], tint)
  context.strokeStyle = colour
  context.lineWidth = 1.5
  // Outlines the path that `fillBox` left in the context, so no other path may be started in
  // between.
  context.stroke()
  write(context, `+${credits}`, [middle, 454], '800 42px', colour)
  write(context, label, [middle, 500], '400 20px', '#e0e7ff')
}

async function drawQrCard(context: Context, link: string): Promise<void> {
  // The code is made without a border of its own; the white card around it provides the light
  // margin, 250 - 205 = 45 pixels at the left.
  const picture = await loadPicture(qrCode(link, '#1d1d32', 0))
  // Limits the shadow to the card. Without the restore, the QR code and all later texts would cast
  // one too.
  context.save()
  context.shadowColor = 'rgb(0 0 0 / 0.35)'
  context.shadowBlur = 32
  context.shadowOffsetY = 10
  fillBox(context, [205, 580, 340, 340, 24], '#fff')
  context.restore()
  context.drawImage(picture, 250, 610, 250, 250)
  write(context, '手机扫码，立即加入', [MIDDLE, 890], '600 24px', '#3f3f46')
}

function loadPicture(address: string): Promise<HTMLImageElement> {
  return new Promise((resolve, reject) => {
    const picture = new Image()
    // The handlers are set before `src`, so that neither result can be missed.
    picture.onload = () => resolve(picture)
    picture.onerror = () => reject(new Error('图片加载失败'))
    picture.src = address
  })
}

function write(context: Context, text: string, [x, y]: Place, font: string, colour: string): void {
  context.font = `${font} ${FONTS}`
  context.fillStyle = colour
  context.fillText(text, x, y)
}

function fillBox(context: Context, box: Box, fill: Fill): void {
  context.beginPath()
  context.roundRect(...box)
  context.fillStyle = fill
  context.fill()
}

function gradient(context: Context, top: number, bottom: number, colours: string[]): CanvasGradient {
  const fill = context.createLinearGradient(0, top, 0, bottom)
  // Spreads the colours evenly: three of them get the positions 0, 0.5 and 1. At least two are
  // needed, as a single one would give 0 / 0, which `addColorStop` rejects.
  for (const [at, colour] of colours.entries()) fill.addColorStop(at / (colours.length - 1), colour)
  return fill
}
