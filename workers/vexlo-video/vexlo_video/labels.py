"""Says what small grey frames show: how the camera moves, and whether there was one at all. Only what was measured."""

from operator import eq, sub

from vexlo_video.pictures import HEIGHT, RATE, SIZE, WIDTH

NAMES = {
    "dark": "暗场",
    "screen": "屏幕内容",
    "drawn": "图形画面",
    "pan": "摇镜",
    "tilt": "俯仰",
    "zoom-in": "推近",
    "zoom-out": "拉远",
    "moving": "画面运动",
    "still": "静止",
}
DARK = 24
# Of neighbouring pixels that are alike to the last bit: a camera's noise leaves few.
FLAT = 0.8
BRIGHT = 200
# Of grey levels, on average over the frame.
STILL = 1.0
FARTHEST = 12
# Of a frame's width, in each second.
LEAST_MOVE = 0.01


def described(frames, cut):
    middle = frames[len(frames) // 2]
    light = sum(middle) / SIZE
    flat = sum(map(eq, middle, middle[1:])) / SIZE
    common = max(middle.count(level) for level in set(middle)) / SIZE
    change = mean(difference(a, b) for a, b in zip(frames, frames[1:]))
    across, down, apart = camera(frames)
    picture = "camera"
    if light < DARK:
        label, confidence, picture = "dark", 0.9, "dark"
    elif flat > FLAT:
        label = "screen" if light > BRIGHT and common > 0.5 else "drawn"
        confidence, picture = 0.6, label
    elif len(frames) < 3:
        label, confidence = "still" if change < STILL else "moving", 0.3
    elif change < STILL:
        label, confidence = "still", 0.9
    elif abs(apart) > max(LEAST_MOVE, 2 * abs(across), 2 * abs(down)):
        label, confidence = "zoom-in" if apart > 0 else "zoom-out", 0.6
    elif max(abs(across), abs(down)) > LEAST_MOVE and goes_along(frames, across, down):
        label, confidence = "pan" if abs(across) >= abs(down) else "tilt", 0.8
    else:
        label, confidence = "moving", 0.5
    evidence = [
        f"light {light:.0f}/255, flat {flat:.0%}",
        f"change {change:.1f}/255 between frames, {len(frames)} frames",
        f"moves {across:+.1%} across, {down:+.1%} down, {apart:+.1%} apart in a second",
    ]
    if cut is not None:
        evidence[0] += f", cut {cut:.0f}/100"
    return {
        "label": label,
        "label_zh": NAMES[label],
        "confidence": confidence,
        "evidence": evidence,
        "picture": picture,
    }


def mean(values):
    values = list(values)
    return sum(values) / len(values) if values else 0.0


def difference(one, other):
    return sum(map(abs, map(sub, one, other))) / SIZE


def camera(frames):
    """How far the picture moves to the right, down and out of its middle in a second, as shares of its width."""
    columns = [[sum(frame[x::WIDTH]) for x in range(WIDTH)] for frame in frames]
    rows = [[sum(frame[y * WIDTH : (y + 1) * WIDTH]) for y in range(HEIGHT)] for frame in frames]
    half = WIDTH // 2
    left = middling(moved(a[:half], b[:half]) for a, b in zip(columns, columns[1:]))
    right = middling(moved(a[half:], b[half:]) for a, b in zip(columns, columns[1:]))
    down = middling(moved(a, b) for a, b in zip(rows, rows[1:]))
    share = RATE / WIDTH
    return (left + right) / 2 * share, down * share, (right - left) / 2 * share


def goes_along(frames, across, down):
    """Whether all of the picture moves so, and not only something in it."""
    by = round(down * WIDTH / RATE) * WIDTH + round(across * WIDTH / RATE)

    def off(before, after, by):
        one, other = (before, after[by:]) if by >= 0 else (before[-by:], after)
        return mean(map(abs, map(sub, one, other)))

    pairs = list(zip(frames, frames[1:]))
    return mean(off(a, b, by) for a, b in pairs) < 0.6 * mean(off(a, b, 0) for a, b in pairs)


def middling(moves):
    """One frame that was misread counts for nothing."""
    moves = sorted(moves)
    middle = moves[len(moves) // 4 : len(moves) - len(moves) // 4]
    return mean(middle)


def moved(before, after):
    """By how many places the one line has to be moved to lie on the other."""
    inner = range(FARTHEST, len(before) - FARTHEST)

    def off(by):
        return sum(abs(before[at - by] - after[at]) for at in inner)

    best = min(range(-FARTHEST, FARTHEST + 1), key=lambda by: (off(by), abs(by)))
    return best if off(best) < 0.7 * off(0) else 0
