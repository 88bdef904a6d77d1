/*
 * Draws the pet as layers in one element: the picture with its movable pieces, the face,
 * decorations, an idle film and a reaction clip. A hook turns the conversation, dragging and
 * docking into a behaviour and a plan, and these, with the shake and the renderer profile, decide
 * which layers appear. Films and clips report back when they play, which stops the moves of the
 * figure so that two motions do not run at once. If the picture cannot be loaded, a simpler pet
 * takes over.
 */
import { type CSSProperties, useEffect, useRef, useState } from 'react';
import { characterFaces, cutOut } from '../../../../shared/characterResources/faces.ts';
import { idleTossVisual, type TossVisualState } from '../../../../shared/petWindow.ts';
import { type CharacterId, defaultCharacterId } from '../../../../shared/values.ts';
import { getCharacterRendererProfile } from '../../kit/characterResources.ts';
import { noteCharacterMove, setCharacterHitTest } from '../characterOutline.ts';
import { pageTime } from '../pageTime.ts';
import { Stroke } from '../petLongPressModes/Stroke.tsx';
import { resolveTossRenderProfile } from '../petLongPressModes/toss/tossRenderProfile.ts';
import { calmShake, type ShakeState } from '../petShakeDizzy/shakeState.ts';
import type { ReactionRequest } from '../reactions/reactionQueue.ts';
import { AmbientMotion } from './AmbientMotion.tsx';
import './character.css';
import { isAmbientMotionId } from './characterPictures.ts';
import { FaceRig } from './FaceRig.tsx';
import { FallbackPet } from './FallbackPet.tsx';
import { movesFor, playMoves } from './moves.ts';
import { PetArt, type Pose } from './PetArt.tsx';
import type { PetStatus, VisualBehavior } from './petBehavior.ts';
import { ReactionClip, type ReactionResult } from './ReactionClip.tsx';
import { ShakeDecorations } from './ShakeDecorations.tsx';
import { shakeSizes } from './shakeSizes.ts';
import { useFeignCaught } from './useFeignCaught.ts';
import { useGaze } from './useGaze.ts';
import { usePetBehavior } from './usePetBehavior.ts';

interface CharacterViewProps {
  /**
   * Every property except `status` may be left out. The defaults give a pet at rest that is
   * neither held nor docked.
   */
  characterId?: CharacterId;
  /** Its picture is loaded already and can be shown at once. */
  isPictured?: boolean;
  /** The state of the conversation. */
  status: PetStatus;
  dragging?: boolean;
  /** How the pet leans while its window is dragged, -1 to 1. */
  dragLean?: number;
  /** It hangs from the pointer, at this angle. */
  manipulationLifted?: boolean;
  /**
   * Counts only while the pet is lifted. In any other phase the rotation comes from `tossVisual`.
   */
  manipulationAngleDeg?: number;
  /**
   * A phase other than idle here takes precedence over `manipulationLifted`.
   */
  tossVisual?: TossVisualState;
  shake?: ShakeState;
  docked?: boolean;
  dockedPatrolling?: boolean;
  alt?: string;
  /** Each new value pokes the pet. */
  tapNonce?: number;
  /**
   * A new id or nonce starts a new clip, even for a reaction that has just been played.
   */
  reactionRequest?: ReactionRequest | null;
  onReactionFinish?(result: ReactionResult): void;
  onReactionError?(request: ReactionRequest): void;
  onReady?(): void;
  onError?(error: Error): void;
}

/**
 * One shared function instead of a new one in each render, so a missing callback keeps its
 * identity.
 */
const nothing = () => {};
/**
 * Worked out once for both characters when the module loads, since the cuts do not depend on
 * props.
 */
const cutOuts = { mossbell: cutOut(characterFaces.mossbell), brindel: cutOut(characterFaces.brindel) };

/** The character: its picture and face, its idle life, and how it reacts. */
export function CharacterView(props: CharacterViewProps) {
  const {
    characterId = defaultCharacterId,
    status,
    dragging = false,
    docked = false,
    dockedPatrolling = false,
  } = props;
  const { shake = calmShake, tapNonce = 0, reactionRequest = null } = props;
  const { onReactionFinish = nothing, onReactionError = nothing, onReady = nothing, onError = nothing } = props;
  const view = useRef<HTMLDivElement>(null);
  // Read at the first render only. A later change of `isPictured` does not bring the state back to
  // loading.
  const [art, setArt] = useState<'loading' | 'ready' | 'failed'>(props.isPictured ? 'ready' : 'loading');
  const [isReacting, setReacting] = useState(false);
  const [isStirring, setStirring] = useState(false);

  const profile = getCharacterRendererProfile(characterId);
  // Stays set after the reacting phase until the shake is idle again, so the layers below remain
  // hidden during recovery as well.
  const shakeReaction = shake.phase === 'idle' || shake.reaction === 'none' ? null : shake.reaction;
  // Goes into the behaviour hook and also stops the moves, so a clip or a shake has the figure to
  // itself.
  const suspended = isReacting || shakeReaction !== null;
  const { state, plan, tap, pointerEnter, pointerLeave } = usePetBehavior({ status, dragging, docked, suspended });
  const { reducedMotion } = state;
  const behavior = plan.visualBehavior;
  const isSleeping = behavior === 'sleeping';
  const manipulation = manipulationOf(props, characterId, shakeReaction !== null);
  // The patrol is left out under reduced motion, though `data-dock-patrol` still shows what was
  // asked for.
  const isOnPatrol = dockedPatrolling && !reducedMotion;
  const isFeignCaught = useFeignCaught(view, shakeReaction === 'feign' && shake.phase === 'reacting');
  useGaze(view, profile.supportsGaze && plan.canGaze);

  useEffect(() => {
    // The default of 0 is no poke. The effect runs again for each new value, so two equal values
    // in a row count as one.
    if (tapNonce > 0) tap();
  }, [tapNonce, tap]);
  // With no dependencies the cleanup runs once, when the character is removed, and leaves no hit
  // test behind for a pet that is gone.
  useEffect(() => () => setCharacterHitTest(null), []);
  // A shaken pet that lay flat has risen, perhaps under a pointer that rests.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when it is up again
  useEffect(noteCharacterMove, [shake.phase]);

  // An idle film draws the whole figure itself, so the moves rest while it plays.
  const isStill = reducedMotion || suspended || isStirring;
  const isHeld = manipulation.phase === 'lifted';
  useEffect(() => {
    // Returning early plays nothing, and the cleanup of the previous run has already been called
    // by then.
    if (isStill || !view.current) return;
    // What `playMoves` returns becomes the cleanup, so a change of character, behaviour, hold or
    // patrol ends the old moves before new ones begin.
    return playMoves(view.current, movesFor({ characterId, behavior, isHeld, isOnPatrol }), pageTime);
  }, [isStill, characterId, behavior, isHeld, isOnPatrol]);

  const isBlinking = profile.supportsBlink && state.blinking && plan.canBlink && !isSleeping;

  // Placed after all hooks, because React needs the same hooks in every render. The fallback shows
  // an error as idle.
  if (art === 'failed')
    return <FallbackPet status={status === 'error' ? 'idle' : status} reducedMotion={reducedMotion} />;

  // While it recovers from a shake, the pet is back on its feet.
  const pose = poseOf(shake.phase === 'reacting' ? shakeReaction : null, isSleeping && !shakeReaction);
  // The pieces are further copies of the neutral picture, each with its own cut. The body is cut
  // to match only while they are visible; otherwise the picture must be whole.
  const { body, pieces } = cutOuts[characterId];
  const canMovePieces = profile.supportsLegacyFin || profile.supportsOrnamentMotion;
  // Being cut from the neutral picture, the pieces would not fit the shaken or sleeping poses.
  const hasPieces = canMovePieces && !shakeReaction && !isSleeping;
  // Is the id of the gesture or null. Later it serves both as the condition for the film and as
  // its `motion`.
  const stirring =
    !shakeReaction && !reducedMotion && profile.supportsAmbientMotion && isAmbientMotionId(behavior) ? behavior : null;
  // Part of the clip's key, so switching reduced motion starts the clip anew in the other mode.
  const reactionMode = reducedMotion ? 'static' : 'animated';
  const classes = [
    'original-pet',
    behaviorClass(behavior),
    isReacting && 'original-pet-reaction-active',
    isStirring && 'original-pet-ambient-motion-active',
    isOnPatrol && 'original-pet-dock-patrol',
    isBlinking && 'original-pet-blinking',
    manipulation.phase !== 'idle' && 'original-pet-manipulating',
  ];

  // While the picture loads, the figure is hidden but still mounted, since it is the mounted
  // picture that reports ready or failed. In the merged styles later entries win, so the shake
  // sizes come last.
  return (
    <div
      ref={view}
      className={classes.filter(Boolean).join(' ')}
      style={{ ...manipulation.style, ...leanOf(props.dragLean), ...(shakeReaction && shakeSizes(shake.impulse)) }}
      data-character-id={characterId}
      data-renderer-profile={profile.strategy}
      data-base={plan.base}
      data-behavior={behavior}
      data-reaction={plan.reaction}
      data-ambient={plan.ambient}
      data-idle-phase={state.idlePhase}
      data-reaction-clip={(isReacting && reactionRequest?.id) || 'none'}
      data-reduced-motion={reducedMotion}
      data-docked={docked}
      data-dock-patrol={dockedPatrolling}
      data-manipulation-phase={manipulation.phase}
      data-shake-phase={shake.phase}
      data-shake-reaction={shake.reaction}
      data-shake-direction={shake.impulse.direction > 0 ? 'right' : 'left'}
      data-feign-caught={isFeignCaught}
      onPointerEnter={pointerEnter}
      onPointerLeave={pointerLeave}
    >
      <div className="pet-figure" hidden={art === 'loading'}>
        {canMovePieces &&
          pieces.map((piece, index) => (
            <img
              key={piece.clipPath}
              className={`pet-piece pet-piece-${index}`}
              hidden={!hasPieces}
              decoding="sync"
              src={profile.neutralUrl}
              style={piece}
              alt=""
              draggable={false}
            />
          ))}
        <PetArt
          {...{ profile, pose, onError }}
          isHeld={dragging}
          alt={props.alt ?? ''}
          style={hasPieces ? body : undefined}
          onReady={() => {
            // The figure is made visible with the next render, and the parent is told in the same
            // step.
            setArt('ready');
            onReady();
          }}
          onFailure={() => {
            // The next render switches to the fallback pet. Nothing here sets the state back, so
            // it stays until the component is mounted again.
            setArt('failed');
            onError(new Error('原创角色图片加载失败'));
          }}
        />
        {profile.supportsFaceRig && !shakeReaction && !isSleeping && (
          <FaceRig characterId={characterId} behavior={behavior} />
        )}
        {shakeReaction && <ShakeDecorations reaction={shakeReaction} profile={profile} />}
      </div>
      {stirring && (
        <AmbientMotion
          key={state.ambientRevision}
          characterId={characterId}
          motion={stirring}
          onPlayingChange={setStirring}
        />
      )}
      {isSleeping && profile.supportsSleepDecoration && !shakeReaction && <Snore />}
      {reactionRequest && (
        <ReactionClip
          key={`${characterId} ${reactionRequest.id} ${reactionRequest.nonce} ${reactionMode}`}
          request={reactionRequest}
          characterId={characterId}
          reducedMotion={reducedMotion}
          onPlayingChange={setReacting}
          onFinish={onReactionFinish}
          onAssetError={onReactionError}
        />
      )}
    </div>
  );
}

/** Three "z" above a sleeping pet. Each rises to the place of the next. */
const Snore = () => (
  <svg className="pet-snore" viewBox="0 0 60 60" aria-hidden="true">
    {[0, 1, 2].map((place) => (
      <g key={place}>
        <Stroke d="M-7 -7H7L-7 7H7" />
      </g>
    ))}
  </svg>
);

/**
 * Idle gestures and "doze" get a prefix of their own: "doze" gives "original-pet-ambient-doze". A
 * calm pet gets no class, and the caller filters out the `false`.
 */
function behaviorClass(behavior: VisualBehavior): string | false {
  if (behavior === 'calm') return false;
  return `original-pet-${behavior === 'doze' || isAmbientMotionId(behavior) ? 'ambient-' : ''}${behavior}`;
}

/**
 * A shake goes before sleep. During recovery the caller passes null and false, which gives the
 * neutral pose.
 */
function poseOf(shakeReaction: string | null, isSleeping: boolean): Pose {
  if (shakeReaction === 'dizzy') return 'dizzyRestUrl';
  if (shakeReaction === 'feign') return 'feignClosedUrl';
  return isSleeping ? 'sleepingUrl' : 'neutralUrl';
}

/**
 * The body turns with the lean and the fin against it: a lean of 0.5 gives 2.50deg and -1.75deg.
 */
const leanOf = (lean = 0): CSSProperties => ({
  '--drag-rotation': `${(lean * 5).toFixed(2)}deg`,
  '--fin-drag-rotation': `${(lean * -3.5).toFixed(2)}deg`,
});

/** The styles of a pet that hangs from the pointer or flies. */
function manipulationOf(
  { manipulationLifted = false, manipulationAngleDeg = 0, tossVisual = idleTossVisual }: CharacterViewProps,
  characterId: CharacterId,
  isShaken: boolean,
): { phase: TossVisualState['phase']; style?: CSSProperties } {
  const { phase, rotationDeg, scale, opacity, visibleFraction, entrySide } = tossVisual;
  // A toss in progress keeps its own phase. The lift fills in while the toss is idle.
  const shownPhase = phase === 'idle' && manipulationLifted ? 'lifted' : phase;
  // A shaken pet gets no styles here, but the phase is still returned for the class and the data
  // attribute.
  if (isShaken || shownPhase === 'idle') return { phase: shownPhase };
  // The pointer sets the angle while the pet hangs; in flight the toss does.
  const angle = manipulationLifted && shownPhase === 'lifted' ? manipulationAngleDeg : rotationDeg;
  const { clipInset, ...profile } = resolveTossRenderProfile(
    characterId,
    scale,
    opacity,
    angle,
    visibleFraction,
    entrySide,
  );
  // The insets are percentages of each side. When all are zero the clip is left out altogether; a
  // left inset of 25 gives `inset(0% 0% 0% 25%)`.
  const { top, right, bottom, left } = clipInset;
  return {
    phase: shownPhase,
    style: {
      '--pet-toss-rotation': `${profile.rotationDeg.toFixed(2)}deg`,
      '--pet-toss-scale': profile.uniformScale.toFixed(4),
      '--pet-toss-opacity': profile.opacity.toFixed(3),
      transformOrigin: profile.transformOrigin,
      clipPath: top + right + bottom + left > 0 ? `inset(${top}% ${right}% ${bottom}% ${left}%)` : undefined,
    },
  };
}
