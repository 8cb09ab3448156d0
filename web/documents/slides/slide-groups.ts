import {
  asEmu,
  asOoxmlAngle,
  type PptxSourceModel,
  type SourceGroup,
  type SourceShapeNode,
  type SourceTransform,
} from '@pptx-glimpse/document';
import { withTrueOutline } from './slide-presets.ts';
import { withTextRoom } from './slide-text-rooms.ts';

/** In 60,000ths of a degree, as in the file. */
const HALF_TURN = 10_800_000;

/**
 * Replaces groups by their members, at the place and size that these have on the slide. The slide library would enlarge
 * lines and letters along with a group, and members may be measured in units thousands of times larger. Every shape that
 * stands by itself then gets upright text in its place, and its true outline.
 */
export function withoutGroups(source: PptxSourceModel): PptxSourceModel {
  const font = source.themes[0]?.fontScheme?.minorLatin ?? '';
  const ungroup = <Part extends { readonly shapes: readonly SourceShapeNode[] }>(part: Part): Part => ({
    ...part,
    shapes: part.shapes
      .flatMap(membersOf)
      .map(withUprightText)
      .map((shape) => withTextRoom(shape, font))
      .map(withTrueOutline),
  });
  return {
    ...source,
    slides: source.slides.map(ungroup),
    slideLayouts: source.slideLayouts.map(ungroup),
    slideMasters: source.slideMasters.map(ungroup),
  };
}

function membersOf(shape: SourceShapeNode): readonly SourceShapeNode[] {
  if (shape.kind !== 'group') return [shape];
  return shape.children
    .map((member) => filledBy(shape, member))
    .flatMap(membersOf)
    .map((member) => {
      if (member.kind === 'raw' || !member.transform || !shape.transform) return member;
      return { ...member, transform: placeIn(shape, shape.transform, member.transform) };
    });
}

/** Members may say that they have the fill of their group. */
function filledBy(group: SourceGroup, member: SourceShapeNode): SourceShapeNode {
  if ((member.kind !== 'shape' && member.kind !== 'group') || member.fill?.kind !== 'raw' || !group.fill) return member;
  return member.fill.raw.node.name.endsWith('grpFill') ? { ...member, fill: group.fill } : member;
}

function placeIn(group: SourceGroup, outer: SourceTransform, own: SourceTransform): SourceTransform {
  const inner = group.childTransform ?? { ...outer, offsetX: 0, offsetY: 0 };
  const scaleX = inner.width ? outer.width / inner.width : 1;
  const scaleY = inner.height ? outer.height / inner.height : 1;
  const turn = own.rotation ?? 0;
  // A member that lies on its side is as wide on the slide as it is high in itself.
  const isOnSide = Math.abs(Math.sin((turn / HALF_TURN) * Math.PI)) > Math.SQRT1_2;
  const width = own.width * (isOnSide ? scaleY : scaleX);
  const height = own.height * (isOnSide ? scaleX : scaleY);

  // The middle of the member, seen from that of the group.
  const x = (own.offsetX + own.width / 2 - inner.offsetX) * scaleX - outer.width / 2;
  const y = (own.offsetY + own.height / 2 - inner.offsetY) * scaleY - outer.height / 2;
  const [flippedX, flippedY] = [outer.flipHorizontal ? -x : x, outer.flipVertical ? -y : y];
  const outerTurn = outer.rotation ?? 0;
  const angle = (outerTurn / HALF_TURN) * Math.PI;
  const middleX = outer.offsetX + outer.width / 2 + flippedX * Math.cos(angle) - flippedY * Math.sin(angle);
  const middleY = outer.offsetY + outer.height / 2 + flippedX * Math.sin(angle) + flippedY * Math.cos(angle);

  const isMirrored = Boolean(outer.flipHorizontal) !== Boolean(outer.flipVertical);
  return {
    offsetX: asEmu(middleX - width / 2),
    offsetY: asEmu(middleY - height / 2),
    width: asEmu(width),
    height: asEmu(height),
    rotation: asOoxmlAngle(outerTurn + (isMirrored ? -turn : turn)),
    flipHorizontal: Boolean(outer.flipHorizontal) !== Boolean(own.flipHorizontal),
    flipVertical: Boolean(outer.flipVertical) !== Boolean(own.flipVertical),
  };
}

/**
 * Text stands on its head in a shape that is flipped vertically. Such a shape looks the same when it is turned by half
 * and flipped horizontally, and then only the reflection has to be taken from the text.
 */
function withUprightText(shape: SourceShapeNode): SourceShapeNode {
  if (shape.kind !== 'shape' || !shape.textBody || !shape.transform?.flipVertical) return shape;
  const { rotation = 0, flipHorizontal } = shape.transform;
  const transform = {
    ...shape.transform,
    rotation: asOoxmlAngle(rotation + HALF_TURN),
    flipHorizontal: !flipHorizontal,
    flipVertical: false,
  };
  return { ...shape, transform };
}
