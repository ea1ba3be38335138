// What joining and cutting share: between the places of a whole and those of a part that begins at `by`.
INLINE Place moved(Place at, Place by, int sign) {
    const Place result = {at.x + sign * by.x, at.y + sign * by.y, at.z + sign * by.z,
                          at.c + sign * by.c, at.n + sign * by.n};
    return result;
}
