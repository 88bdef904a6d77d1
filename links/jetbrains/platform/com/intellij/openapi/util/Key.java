package com.intellij.openapi.util;

public final class Key<T> {}
