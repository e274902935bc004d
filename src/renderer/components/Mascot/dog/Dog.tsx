/*
 * Draws the dog as a stack of SVG layers, grouped into body and head so that the head can move as
 * a whole. All layers share one 150 by 200 coordinate system, so their parts fit together without
 * offsets as long as the layers lie exactly on each other. Their order matters, because later ones
 * cover earlier ones: the trunk hides the root of the tail, the face lies on the skull, and the
 * lids come last to cover the eyes. Nothing here holds state or handles events; the class names
 * are the hooks for styles and movement.
 */
import type { ReactNode } from 'react'
import './dog.css'

/** A moving part of the drawing. It has its own layer, so that moving it doesn't repaint the others. */
const Layer = ({ name, children }: { name: string; children: ReactNode }) => (
  <svg className={`dog-${name}`} viewBox="0 0 150 200" width={150} height={200} aria-hidden>
    {children}
  </svg>
)

/**
 * Both ears use the left ear's paths. For the right one, the scale negates x and the translation
 * adds 176, so x becomes 176 - x: the ear's starting point at 62 moves to 114. The mirror axis is
 * therefore 88, the middle of the skull, and 176 must stay twice that value if the head is redrawn
 * around another centre. The transform sits on the inner group, not on the layer, so a CSS
 * transform of the layer adds to the mirroring instead of replacing it. A rotation of the layer
 * thus turns either ear in the same direction on the screen.
 */
const Ear = ({ side }: { side: 'left' | 'right' }) => (
  <Layer name={`ear-${side}`}>
    <g transform={side === 'right' ? 'translate(176 0) scale(-1 1)' : undefined}>
      <path
        className="dog-dark"
        d="M62 58C50 52 38 62 35 79c-3 16 0 31 8 34 9 3 16-10 18-24 1-10 4-22 1-31Z"
      />
      <path className="dog-darker" d="M56 66c-8-2-14 8-15 20-1 9 0 17 4 18 5 1 9-9 10-19 1-7 4-15 1-19Z" />
    </g>
  </Layer>
)

/** The drawing of the mascot. It can blink and look at the pointer. */
export const Dog = () => (
  <div className="dog">
    <div className="dog-body">
      <Layer name="tail">
        <path className="dog-fur" d="M108 176c14 3 28-5 31-19 2-10-2-19-8-20-7-1-9 6-8 12 1 8-6 14-17 13Z" />
        <path className="dog-light" d="M139 157c2-10-2-19-8-20-5-1-8 3-8 8 5-2 10 1 12 6 1 3 2 5 4 6Z" />
      </Layer>
      <Layer name="trunk">
        <path
          className="dog-fur"
          d="M61 118c-11 16-17 38-15 58 1 12 8 18 20 18h44c12 0 19-6 20-18 2-20-4-42-15-58Z"
        />
        <path
          className="dog-light"
          d="M72 122c-7 12-10 30-8 48 1 12 10 18 24 18s23-6 24-18c2-18-1-36-8-48Z"
        />
        <path
          className="dog-dark"
          d="M46 172c0-9 6-15 13-14 8 1 11 9 10 19-1 11-5 17-12 17-8 0-11-9-11-22Z"
          opacity=".55"
        />
        <path
          className="dog-dark"
          d="M130 172c0-9-6-15-13-14-8 1-11 9-10 19 1 11 5 17 12 17 8 0 11-9 11-22Z"
          opacity=".55"
        />
        <rect className="dog-light" x="64" y="176" width="23" height="19" rx="9.500" />
        <rect className="dog-light" x="89" y="176" width="23" height="19" rx="9.500" />
        <path className="dog-line" d="M72 188v5M79 188v5M97 188v5M104 188v5" />
      </Layer>
    </div>
    <div className="dog-head">
      <Layer name="skull">
        <path className="dog-collar" d="M60 116c17 9 39 9 56 0l2 8c-18 11-42 11-60 0Z" />
        <circle className="dog-tag" cx="88" cy="131" r="6.500" />
        <path className="dog-tag-mark" d="M90.600 132.600a3 3 0 1 1 .6-1.600M89 131.800l2.600 2.600" />
        <path
          className="dog-fur"
          d="M88 46c-25 0-39 16-39 38 0 23 15 37 39 37s39-14 39-37c0-22-14-38-39-38Z"
        />
        <path
          className="dog-light"
          d="M88 52c-5 0-7 9-8 19-1 8-18 10-18 26 0 15 11 23 26 23s26-8 26-23c0-16-17-18-18-26-1-10-3-19-8-19Z"
        />
      </Layer>
      <Ear side="left" />
      <Ear side="right" />
      <Layer name="face">
        <g className="dog-eyes">
          <ellipse className="dog-ink" cx="71" cy="83" rx="5.500" ry="6.500" />
          <ellipse className="dog-ink" cx="105" cy="83" rx="5.500" ry="6.500" />
          <circle cx="73" cy="80.500" r="2" fill="#fff" />
          <circle cx="107" cy="80.500" r="2" fill="#fff" />
        </g>
        <path className="dog-smile" d="M65 85c2-6 10-6 12 0M99 85c2-6 10-6 12 0" />
        <ellipse className="dog-blush" cx="62" cy="97" rx="6" ry="3.500" />
        <ellipse className="dog-blush" cx="114" cy="97" rx="6" ry="3.500" />
        <path className="dog-tongue" d="M82 106h12v5a6 6 0 0 1-12 0Z" />
        <path className="dog-mouth" d="M78 103c1 5 9 5 10 0 1 5 9 5 10 0" />
        <path className="dog-ink" d="M80 93c0-4 4-5 8-5s8 1 8 5-5 8-8 8-8-4-8-8Z" />
        <ellipse cx="86" cy="91" rx="2.500" ry="1.200" fill="#fff" opacity=".5" />
      </Layer>
      <Layer name="lids">
        <ellipse className="dog-fur" cx="71" cy="83" rx="7" ry="8" />
        <ellipse className="dog-fur" cx="105" cy="83" rx="7" ry="8" />
        <path className="dog-lash" d="M65 84c3 3 9 3 12 0M99 84c3 3 9 3 12 0" />
      </Layer>
    </div>
  </div>
)
