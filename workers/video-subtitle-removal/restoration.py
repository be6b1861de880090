"""Gives hidden pixels back: from frames nearby that show the place, else from the frame before, else from a model."""

import cv2
import numpy as np

# Around a hole, in pixels: there it shows whether another frame fits.
RING = 9
# Of 255, on average in the ring. More is another scene.
MISFIT = 14
# A frame that hides most of the same place has nothing to give.
LEAST_SHOWN = 0.5


def spreader(hidden):
    """Answers what brings the mean of the surroundings to every place of a hole."""
    known = (~hidden).astype(np.float32)
    deepest = cv2.distanceTransform(hidden.astype(np.uint8), cv2.DIST_C, 3).max()
    size = (2 * (int(deepest) + RING) + 1,) * 2
    weight = cv2.blur(known, size)[..., None] + 1e-6
    return lambda values: cv2.blur(values * known[..., None], size) / weight


class Restorer:
    def __init__(self, settings, load_repair):
        self.radius = settings["neighborRadius"]
        self.largest = settings["maximumModelSide"]
        self.blend = settings["blendRadius"]
        self.load_repair = load_repair
        self.repair = None
        self.flow = cv2.DISOpticalFlow_create(cv2.DISOPTICAL_FLOW_PRESET_FAST)
        self.before = None
        self.temporal = self.model = self.matched = 0

    def counts(self):
        return {
            "maskedPixels": self.temporal + self.model,
            "temporalPixels": self.temporal,
            "modelPixels": self.model,
            "boundaryMatchedPixels": self.matched,
        }

    def mended(self, window, at):
        view, hidden = window[at]
        if not hidden.any():
            self.before = view
            return view
        ring = cv2.dilate(hidden.astype(np.uint8), np.ones((RING, RING), np.uint8)).astype(bool) & ~hidden
        spread = spreader(hidden)
        # Its own letters would tell how the letters move, not what is behind them.
        behind = view.copy()
        behind[hidden] = spread(view)[hidden]
        result, missing = behind.copy(), hidden.copy()
        for other, covered in self.sources(window, at, hidden):
            if not missing.any():
                break
            missing = self.take(result, missing, (behind, hidden, ring, spread), other, covered)
        left = int(missing.sum())
        self.temporal += int(hidden.sum()) - left
        self.model += left
        if left:
            self.invent(result, missing)
        # The edge of what was put in is no edge of the picture.
        share = cv2.blur(hidden.astype(np.float32), (2 * self.blend + 1,) * 2)[..., None]
        share[hidden] = 1
        self.before = np.rint(view + (result.astype(np.float32) - view) * share).astype(np.uint8)
        return self.before

    def sources(self, window, at, hidden):
        """The nearest frames that show the place, on both sides, then the one before as it was mended."""
        size = hidden.sum()
        for step in (-1, 1):
            given, other = 0, at + step
            while 0 <= other < len(window) and given < self.radius:
                view, covered = window[other]
                if 1 - (covered & hidden).sum() / size >= LEAST_SHOWN:
                    given += 1
                    yield view, covered
                other += step
        if self.before is not None:
            yield self.before, np.zeros_like(hidden)

    def take(self, result, missing, seen_here, other, covered):
        """Moves the other frame to where this one is. Answers what is still missing."""
        behind, hidden, ring, spread = seen_here
        grey = [cv2.cvtColor(each, cv2.COLOR_BGR2GRAY) for each in (behind, other)]
        moves = self.flow.calc(*grey, None)
        # Inside the hole nothing was seen: what is around it tells.
        moves = np.where(hidden[..., None], spread(moves), moves)
        rows, columns = np.indices(missing.shape, np.float32)
        places = columns + moves[..., 0], rows + moves[..., 1]
        moved = cv2.remap(other, *places, cv2.INTER_CUBIC, borderMode=cv2.BORDER_REPLICATE)
        shown = cv2.remap((~covered).astype(np.uint8), *places, cv2.INTER_NEAREST, borderValue=0) > 0
        seen = ring & shown
        if not seen.any():
            return missing
        off = behind[seen].astype(np.float32) - moved[seen]
        light = off.mean(0)
        if np.abs(off - light).mean() > MISFIT or np.abs(light).max() > 2 * MISFIT:
            return missing
        taken = missing & shown
        if np.abs(light).max() >= 1:
            self.matched += int(taken.sum())
        result[taken] = np.clip(np.rint(moved[taken] + light), 0, 255)
        return missing & ~taken

    def invent(self, result, missing):
        """The model sees the hole and as much around it again."""
        self.repair = self.repair or self.load_repair()
        rows, columns = np.nonzero(missing)
        more = max(32, (rows.max() - rows.min()) // 2)
        part = np.s_[max(0, rows.min() - more) : rows.max() + more, max(0, columns.min() - more) : columns.max() + more]
        colors, holes = result[part], missing[part]
        height, width = holes.shape
        scale = min(1, self.largest / max(height, width))
        size = max(8, int(width * scale)), max(8, int(height * scale))
        small = cv2.resize(colors, size, interpolation=cv2.INTER_AREA)[..., ::-1]
        mask = cv2.resize(holes.astype(np.uint8) * 255, size, interpolation=cv2.INTER_NEAREST)
        filled = self.repair(np.ascontiguousarray(small), mask)[..., ::-1]
        filled = cv2.resize(np.ascontiguousarray(filled), (width, height), interpolation=cv2.INTER_CUBIC)
        colors[holes] = filled[holes]
