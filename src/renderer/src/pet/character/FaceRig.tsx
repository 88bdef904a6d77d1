import { memo, type SVGProps } from 'react';
import {
  type EyeName,
  type EyeState,
  eyeMarks,
  type Mark,
  type MouthName,
  mouthMarks,
  openEye,
} from '../../../../shared/characterResources/faceMarks.ts';
import { type CharacterFace, characterFaces, type Point } from '../../../../shared/characterResources/faces.ts';
import type { CharacterId } from '../../../../shared/values.ts';
import { getCharacterRendererProfile } from '../../kit/characterResources.ts';
import type { VisualBehavior } from './petBehavior.ts';

interface Expression {
  eyes?: EyeName;
  /** How far the lids hang, 0 open to 1 shut. The character's own value by default. */
  lid?: number;
  look?: Point;
  mouth?: MouthName;
}

/** The face of each behavior. Without a named mouth it smiles. */
const expressions: Partial<Record<VisualBehavior, Expression>> = {
  poked: { eyes: 'happy', mouth: 'open' },
  hovered: { mouth: 'open' },
  dragging: { mouth: 'oh' },
  thinking: { look: [0.7, -1], mouth: 'aside' },
  talking: { mouth: 'open' },
  error: { look: [0, 1.2], mouth: 'wavy' },
  doze: { lid: 0.5, mouth: 'yawn' },
};

/** Some characters keep the mouth of their picture, except in these. */
const speakingBehaviors: readonly VisualBehavior[] = ['thinking', 'talking', 'error', 'doze'];

const Marks = ({ marks }: { marks: readonly Mark[] }) =>
  marks.map(({ d, fill = 'none', stroke, width }) => (
    <path
      key={`${stroke} ${d}`}
      d={d}
      fill={fill}
      stroke={stroke}
      strokeWidth={width}
      strokeLinecap="round"
      strokeLinejoin="round"
    />
  ));

const At = ({ place: [x, y], ...rest }: SVGProps<SVGGElement> & { place: Point }) => (
  <g transform={`translate(${x} ${y})`}>
    <g {...rest} />
  </g>
);

/** Covers an eye or the mouth of the picture with skin. */
const Patch = ({ place: [cx, cy], size: [width, height], skin }: { place: Point; size: Point; skin: string }) => (
  <ellipse cx={cx} cy={cy} rx={width / 2} ry={height / 2} fill={skin} />
);

function Eye({ face, side, expression }: { face: CharacterFace; side: -1 | 1; expression: Expression }) {
  const { colours, eyeSize, eyes, lid, slant } = face;
  const state: EyeState = { size: eyeSize, side, lid: expression.lid ?? lid, slant, look: expression.look };
  const place = side < 0 ? eyes.left : eyes.right;
  const { eyes: name = 'open' } = expression;
  if (name !== 'open') {
    return (
      <At place={place}>
        <Marks marks={eyeMarks(name, state, colours)} />
      </At>
    );
  }
  const open = openEye(state, colours);
  return (
    <>
      <At place={place} className="pet-eye">
        <Marks marks={open.ball} />
        <g className="pet-eye-glint">
          <Marks marks={open.lights} />
        </g>
        <Marks marks={open.lid} />
      </At>
      <At place={place} className="pet-eyelid">
        <Marks marks={eyeMarks('blink', state, colours)} />
      </At>
    </>
  );
}

/** The moving face over the neutral picture. Its coordinates are pixels of that picture. */
export const FaceRig = memo(({ characterId, behavior }: { characterId: CharacterId; behavior: VisualBehavior }) => {
  const face = characterFaces[characterId];
  const { colours, eyeSize, eyes } = face;
  const expression = expressions[behavior] ?? {};
  const hasMouth =
    getCharacterRendererProfile(characterId).mouthLayerMode === 'continuous' || speakingBehaviors.includes(behavior);
  const eyePatch: Point = [eyeSize[0] * 1.3, eyeSize[1] * 1.24];
  return (
    <svg className="pet-face" viewBox="0 0 1024 1024" aria-hidden="true" data-eyes={expression.eyes ?? 'open'}>
      <Patch place={eyes.left} size={eyePatch} skin={colours.skin} />
      <Patch place={eyes.right} size={eyePatch} skin={colours.skin} />
      {hasMouth && <Patch place={[face.mouth[0], face.mouth[1] + 16]} size={[148, 108]} skin={colours.skin} />}
      <Eye face={face} side={-1} expression={expression} />
      <Eye face={face} side={1} expression={expression} />
      {hasMouth && (
        <At place={face.mouth} className="pet-mouth">
          <Marks marks={mouthMarks(expression.mouth ?? 'smile', colours)} />
        </At>
      )}
    </svg>
  );
});
